// The worker that looks for faces. It has no page: pictures come as pixels.
import * as api from '@vladmandic/face-api'
import type { Face, Look, Model } from './engine'

/**
 * A worker has no canvas, image or video elements, so empty classes stand in for them where the
 * library wants a type. ImageData exists in a worker and is passed as it is.
 */
class None {}
const none = () => new None() as never
const kinds = { Canvas: None, CanvasRenderingContext2D: None, Image: None, Video: None, ImageData } as never
api.env.setEnv({
  ...(kinds as object),
  createCanvasElement: none,
  createImageElement: none,
  createVideoElement: none,
  // Wrapped, because a browser's fetch fails when it is called as a method of another object.
  fetch: (url: string, options?: RequestInit) => fetch(url, options),
  readFile: none,
} as never)

/** The part of the arithmetic package that its types leave out. */
const { tf } = api as unknown as {
  tf: {
    setWasmPaths: (folder: string) => void
    setBackend: (name: string) => Promise<boolean>
    ready: () => Promise<void>
    browser: { fromPixels: (pixels: ImageData) => api.TNetInput & { dispose: () => void } }
  }
}

/**
 * Set by `start` and read by `load`, so `start` has to come first.
 */
let models = ''
const tasks = {
  async start(folder: string) {
    models = folder
    // The folder must be known before the backend is chosen, since that is when the wasm files are
    // fetched.
    tf.setWasmPaths(`${folder}/`)
    if (!(await tf.setBackend('wasm'))) throw new Error('Trình duyệt không chạy được bộ nhận diện')
    await tf.ready()
  },
  load: (model: Model) => api.nets[model].loadFromUri(models),
  async look({ pixels, how }: { pixels: ImageData; how: Look }): Promise<Face[]> {
    const { single, expressions, ...options } = how
    const input = tf.browser.fromPixels(pixels)
    const settings = new api.TinyFaceDetectorOptions(options)
    const one = () => api.detectSingleFace(input, settings).withFaceLandmarks()
    try {
      // `expressions` goes before `single` and also looks for one face. Those results carry no
      // descriptor, and the list gets an empty one.
      const found = expressions
        ? [await one().withFaceExpressions()]
        : single
          ? [await one().withFaceDescriptor()]
          : await api.detectAllFaces(input, settings).withFaceLandmarks().withFaceDescriptors()
      const faces = found.flatMap((face): Face[] => {
        // A search for a single face gives undefined when there is none; the answer is then an
        // empty list.
        if (!face) return []
        const { x, y, width, height } = face.detection.box
        return [
          {
            box: { x, y, width, height },
            score: face.detection.score,
            points: face.landmarks.positions.map((point) => ({ x: point.x, y: point.y })),
            descriptor: 'descriptor' in face ? Array.from(face.descriptor) : [],
            happy: 'expressions' in face ? face.expressions.happy : undefined,
          },
        ]
      })
      return faces.sort((a, b) => b.score - a.score)
    } finally {
      // Tensors are not freed by garbage collection, so without this each picture would leave
      // memory behind, also after an error.
      input.dispose()
    }
  },
}

// The id goes back with the answer, so the page can tell which request it belongs to. Errors
// travel as text, and a task without a result answers null.
onmessage = async ({ data: { id, task, value } }) => {
  try {
    postMessage({ id, value: (await tasks[task as keyof typeof tasks](value as never)) ?? null })
  } catch (error) {
    postMessage({ id, error: String((error as Error)?.message ?? error) })
  }
}
