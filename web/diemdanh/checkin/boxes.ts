// Frames the faces that the camera sees, on a canvas that lies over the picture in the camera's own pixels.
import type { Box } from '#diemdanh/faces/engine'
import { showNumber } from '#utils/numbers'

const overlay = () => document.getElementById('faceOverlayCanvas') as HTMLCanvasElement | null

/** With a picture of the camera it takes over its size. */
export function clearFaceOverlay(frame?: { width: number; height: number }) {
  const canvas = overlay()
  if (canvas) Object.assign(canvas, { width: frame?.width ?? canvas.width, height: frame?.height ?? canvas.height })
}

const GREEN = '#4ade80'

export function drawDetectionBox({ x, y, width, height }: Box, colour = GREEN) {
  const pen = overlay()?.getContext('2d')
  if (!pen) return undefined
  Object.assign(pen, { strokeStyle: colour, lineWidth: 3 })
  pen.strokeRect(x, y, width, height)
  return pen
}

/** Red for nobody known, amber for whoever was checked in a moment ago. */
export function drawFaceBoxWithLabel(box: Box, label: string, confidence: number, isInCooldown = false) {
  const colour = !confidence ? '#f87171' : isInCooldown ? '#fbbf24' : GREEN
  const pen = drawDetectionBox(box, colour)
  if (!pen) return
  const { x, y, width } = box
  const text = confidence ? `${label} (${showNumber(confidence, 1)}%)` : label
  pen.font = 'bold 14px Arial'
  pen.fillStyle = `${colour}cc`
  const bar = pen.measureText(text).width + 12
  pen.fillRect(x, y - 25, bar, 25)
  pen.fillStyle = '#fff'
  pen.fillText(text, x + 6, y - 7)
  if (confidence) pen.fillText(isInCooldown ? '⏱️' : '✅', Math.max(x + width - 25, x + bar), y - 7)
}
