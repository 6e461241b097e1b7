// The model's runtime takes its pictures through WebGL, which this web view's workers lack. On the processor it needs
// no more of it than to read back what it was given. It also makes programs for graphics cards, but never runs them.

interface Texture {
  picture?: ImageData;
}
interface Program {
  uniforms: string[];
}

const VERTEX_ATTRIBUTES = 34921;
const LINK_STATUS = 35714;
const ACTIVE_UNIFORMS = 35718;

function keepPictures() {
  let bound: Texture = {};
  let read: Texture = {};
  const known = {
    // Properties that the runtime looks for.
    canvas: undefined,
    currentPixelPackBufferBinding: undefined,
    getExtension: () => null,
    getSupportedExtensions: () => [],
    getError: () => 0,
    getParameter: (name: number) => (name === VERTEX_ATTRIBUTES ? 16 : 'none'),

    bindTexture: (_target: number, texture: Texture) => (bound = texture),
    texImage2D(...words: unknown[]) {
      if (words.length === 6) bound.picture = words[5] as ImageData; // else an empty one
    },
    framebufferTexture2D: (_target: number, _place: number, _kind: number, texture: Texture) => (read = texture),
    readPixels(...words: unknown[]) {
      const [heap, at] = words.slice(-2) as [Uint8Array, number];
      heap.set(read.picture!.data, at);
    },

    createProgram: (): Program => ({ uniforms: [] }),
    shaderSource: (shader: Program, text: string) =>
      (shader.uniforms = Array.from(text.matchAll(/uniform [^;]*?(\w+);/g), ([, name]) => name)),
    attachShader: (program: Program, shader: Program) => program.uniforms.push(...shader.uniforms),
    getShaderParameter: () => true,
    getProgramParameter: ({ uniforms }: Program, name: number) =>
      name === ACTIVE_UNIFORMS ? uniforms.length : Number(name === LINK_STATUS),
    getActiveUniform: ({ uniforms }: Program, at: number) => ({ name: uniforms[at], size: 1 }),
  };
  return new Proxy(known, {
    get: (own: Record<string | symbol, unknown>, name) => (name in own ? own[name] : () => ({})),
  });
}

export function canvasThatKeepsPictures(): OffscreenCanvas {
  const context = keepPictures();
  return { width: 0, height: 0, getContext: () => context } as unknown as OffscreenCanvas;
}
