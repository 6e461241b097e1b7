// The model that finds a person in a picture. It is part of the program, and loaded when it is first needed.
import model from '@mediapipe/selfie_segmentation/selfie_segmentation.tflite?url';
import landscapeModel from '@mediapipe/selfie_segmentation/selfie_segmentation_landscape.tflite?url';
import { ImageSegmenter } from '@mediapipe/tasks-vision';
import wasmLoaderPath from '@mediapipe/tasks-vision/vision_wasm_internal.js?url';
import wasmBinaryPath from '@mediapipe/tasks-vision/vision_wasm_internal.wasm?url';
import { orvaneInvoke } from '../../bridge';
import { withPictureNotes } from './model';

/** Null when this machine can't run it. */
export async function loadSegmenter(): Promise<ImageSegmenter | null> {
  const { hasGraphicsCard } = await orvaneInvoke('media:get-setup');
  // An imitated card takes three times as long as the processor itself.
  const delegates = hasGraphicsCard ? (['GPU', 'CPU'] as const) : (['CPU', 'GPU'] as const);
  for (const address of [landscapeModel, model]) {
    const modelAssetBuffer = withPictureNotes(await (await fetch(address)).arrayBuffer());
    for (const delegate of delegates) {
      try {
        return await ImageSegmenter.createFromOptions(
          { wasmLoaderPath, wasmBinaryPath },
          {
            baseOptions: { modelAssetBuffer, delegate },
            runningMode: 'VIDEO',
            canvas: document.createElement('canvas'), // this web view has no WebGL on canvases outside a document
            outputCategoryMask: false,
            outputConfidenceMasks: true,
          },
        );
      } catch (error) {
        console.info('[backgroundBlur]', delegate, error);
      }
    }
  }
  return null;
}
