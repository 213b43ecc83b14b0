// The page's side of the worker that looks for faces.
import type { Face, FaceEngine, Picture } from './engine'

/** The page's offline worker answers a worker made from a copy, but not one that has an address of its own. */
async function open() {
  const { default: workerFile } = await import('./detector?worker&url')
  if (import.meta.env.DEV) return new Worker(workerFile, { type: 'module' })
  const answer = await fetch(workerFile)
  if (!answer.ok) throw new Error(`${workerFile}: ${answer.status}`)
  return new Worker(URL.createObjectURL(await answer.blob()))
}

const scratch = document.createElement('canvas')
function pixelsOf(picture: Picture) {
  const [width, height] =
    picture instanceof HTMLVideoElement
      ? [picture.videoWidth, picture.videoHeight]
      : picture instanceof HTMLImageElement
        ? [picture.naturalWidth, picture.naturalHeight]
        : [picture.width, picture.height]
  if (!width || !height) return undefined
  Object.assign(scratch, { width, height })
  const pen = scratch.getContext('2d', { willReadFrequently: true })!
  pen.drawImage(picture, 0, 0, width, height)
  return pen.getImageData(0, 0, width, height)
}

export function workerEngine(): FaceEngine {
  let worker: Worker | undefined
  let last = 0
  const asked = new Map<number, { done: (value: never) => void; fail: (error: Error) => void }>()

  const tell = <Answer>(task: string, value: unknown, hand: Transferable[] = []) =>
    new Promise<Answer>((done, fail) => {
      if (!worker) return fail(new Error('Bộ nhận diện chưa chạy'))
      const id = ++last
      asked.set(id, { done, fail })
      worker.postMessage({ id, task, value }, hand)
    })

  return {
    async start() {
      worker ??= await open()
      worker.onmessage = ({ data: { id, value, error } }) => {
        const ask = asked.get(id)
        asked.delete(id)
        if (error === undefined) ask?.done(value as never)
        else ask?.fail(new Error(error))
      }
      worker.onerror = (event) => {
        for (const { fail } of asked.values()) fail(new Error(event.message || 'Bộ nhận diện dừng'))
        asked.clear()
        worker = undefined
      }
      await tell('start', new URL(import.meta.env.FACE_MODELS, location.href).href)
    },
    load: (model) => tell('load', model),
    async look(picture, how = {}) {
      const pixels = pixelsOf(picture)
      return pixels ? tell<Face[]>('look', { pixels, how }, [pixels.data.buffer]) : []
    },
  }
}
