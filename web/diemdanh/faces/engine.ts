// What finds and reads faces in a picture. The page knows only this interface; behind it a worker does the arithmetic,
// so that the page goes on moving. Tests put their own in its place.

export type Picture = HTMLVideoElement | HTMLImageElement | HTMLCanvasElement

/** Pixels of the picture. */
export interface Box {
  x: number
  y: number
  width: number
  height: number
}
export interface Face {
  box: Box
  /** How sure it is a face, 0 to 1. */
  score: number
  /** 68 points: jaw 0–16, nose 27–35, eyes 36–47, mouth 48–67. */
  points: { x: number; y: number }[]
  /** 128 numbers; two of the same person lie close together. */
  descriptor: number[]
  /** 0 to 1. */
  happy?: number
}
export interface Look {
  /** Only the clearest face. */
  single?: boolean
  /** Multiple of 32; larger finds smaller faces, and takes longer. */
  inputSize?: number
  scoreThreshold?: number
  /** How the clearest face looks, in place of whom it belongs to. */
  expressions?: boolean
}

export type Model = 'tinyFaceDetector' | 'faceLandmark68Net' | 'faceRecognitionNet' | 'faceExpressionNet'

export interface FaceEngine {
  start: () => Promise<unknown>
  load: (model: Model) => Promise<unknown>
  /** The clearest first. */
  look: (picture: Picture, how?: Look) => Promise<Face[]>
}

let engine: FaceEngine | undefined
export const faceEngine = async () => (engine ??= (await import('./worker-engine')).workerEngine())
