// Recognises people on the device, without a network. Every failure comes back as an answer with its text.
import type { FaceMatch } from '#records/faces'
import { publish } from '#utils/modules'
import { matchLive, matchStrictly, poorFace } from './core/match'
import { faceEngine, type Picture } from './engine'
import { faceModels } from './models'
import { getAllRegisteredFaces } from './store'

const NOT_READY = 'AI chưa sẵn sàng'

/** The descriptor of the clearest face in the camera's picture. */
export async function extractFaceDescriptor(picture: Picture) {
  if (!faceModels.ready) throw new Error('Face models chưa được tải')
  const [face] = await (await faceEngine()).look(picture, { single: true })
  return face?.descriptor ?? null
}

const failed = (error: unknown, words = 'Lỗi xử lý'): FaceMatch => {
  console.error('[faces]', error)
  return { success: false, message: `${words}: ${(error as Error)?.message ?? error}` }
}

/** For a check-in: the picture in the camera's view, or the one just taken from it. */
export async function recognizeFaceOffline(picture: Picture): Promise<FaceMatch> {
  if (!faceModels.ready) return { success: false, message: NOT_READY }
  try {
    const descriptor = await extractFaceDescriptor(picture)
    if (!descriptor) return { success: false, message: 'Không phát hiện khuôn mặt' }
    return matchStrictly(await getAllRegisteredFaces(), descriptor)
  } catch (error) {
    return failed(error)
  }
}

/** For a still picture, of a patrol or of earlier: it must show the face well. */
export async function recognizeFaceFromImage(picture: Picture): Promise<FaceMatch> {
  if (!faceModels.ready) return { success: false, message: NOT_READY, reason: 'MODEL_NOT_READY' }
  try {
    const engine = await faceEngine()
    const [face] = await engine.look(picture, { single: true, inputSize: 416, scoreThreshold: 0.6 })
    if (!face) return { success: false, message: 'Không phát hiện khuôn mặt trong ảnh', reason: 'NO_FACE' }
    const poor = poorFace(face)
    if (poor) return { success: false, message: poor[0], reason: poor[1] }
    const found = matchStrictly(await getAllRegisteredFaces(), face.descriptor)
    return found.employee ? { ...found, employee: { ...found.employee, department: '', assignedLot: '' } } : found
  } catch (error) {
    return { ...failed(error), reason: 'ERROR' }
  }
}

/** For a face that was found in the moving picture. */
export async function matchFaceWithDatabase(descriptor: ArrayLike<number>): Promise<FaceMatch> {
  try {
    return matchLive(await getAllRegisteredFaces(), descriptor)
  } catch (error) {
    return failed(error, 'Lỗi')
  }
}

publish({ extractFaceDescriptor, recognizeFaceOffline, recognizeFaceFromImage, matchFaceWithDatabase })
