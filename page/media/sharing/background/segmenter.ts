// The model that finds a person in a picture. It is part of the program, and loaded when it is first needed.
import { ImageSegmenter } from '@mediapipe/tasks-vision';
import wasmLoaderPath from '@mediapipe/tasks-vision/vision_wasm_module_internal.js?url';
import wasmBinaryPath from '@mediapipe/tasks-vision/vision_wasm_module_internal.wasm?url';
import landscapeModel from './person-landscape.tflite?url';
import model from './person.tflite?url';
import { canvasThatKeepsPictures } from './webgl';

/** Gives how sure the model is of each pixel, 0 to 1, before it returns. */
export type Segmenter = (
  picture: ImageData,
  take: (confidence: Float32Array, width: number, height: number) => void,
) => void;

/** Null when this machine can't run it. */
export async function loadSegmenter(): Promise<Segmenter | null> {
  for (const address of [landscapeModel, model]) {
    const modelAssetBuffer = new Uint8Array(await (await fetch(address)).arrayBuffer());
    try {
      const segmenter = await ImageSegmenter.createFromOptions(
        { wasmLoaderPath, wasmBinaryPath },
        {
          baseOptions: { modelAssetBuffer, delegate: 'CPU' },
          runningMode: 'VIDEO',
          canvas: canvasThatKeepsPictures(),
          outputCategoryMask: false,
          outputConfidenceMasks: true,
        },
      );
      let time = 0;
      return (picture, take) => {
        time = Math.max(time + 1, performance.now()); // the model wants ever later times
        segmenter.segmentForVideo(picture, time, ({ confidenceMasks = [] }) => {
          const found = confidenceMasks[1] ?? confidenceMasks[0];
          if (found) take(found.getAsFloat32Array(), found.width, found.height);
        });
      };
    } catch (error) {
      console.info('[backgroundBlur]', error);
    }
  }
  return null;
}
