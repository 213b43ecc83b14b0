// What is placed on pages: where it lies, how it turns with its page, how it is drawn.
// All measures are points of the page as it is displayed: the origin is its upper left corner, y goes down.

interface Box {
  x: number
  y: number
  w: number
  h: number
}
export interface TextNote {
  kind: 'text'
  x: number
  y: number
  fontSize: number
  colour: string
  isBold: boolean
  text: string
  /** Degrees clockwise about the upper left corner. */
  angle?: number
}
export interface PictureNote extends Box {
  kind: 'picture'
  /** PNG as a data address. */
  src: string
  angle?: number
}
export interface DrawnLine {
  kind: 'pen'
  points: [x: number, y: number][]
  colour: string
  lineWidth: number
}
/** White-out, highlight, frame; only the frame shows its colour and width. */
export interface BoxNote extends Box {
  kind: 'cover' | 'highlight' | 'frame'
  colour: string
  lineWidth: number
}
export type Annotation = TextNote | PictureNote | DrawnLine | BoxNote

export const HIGHLIGHT_COLOUR = '#facc15'
export const HIGHLIGHT_OPACITY = 0.38
/** Where a line's baseline lies, from 0, and how far the lines are apart, in sizes of the text. */
export const baselineOf = (line: number) => 0.9 + 1.18 * line

export const copyAnnotation = (one: Annotation): Annotation =>
  one.kind === 'pen' ? { ...one, points: one.points.map(([x, y]) => [x, y]) } : { ...one }

/** The point so far from the corner of a turned text or picture. */
export function turnedPoint(
  { x, y, angle: goc = 0 }: Pick<TextNote, 'x' | 'y' | 'angle'>,
  dx: number,
  dy: number,
): [number, number] {
  const angle = (goc * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return [x + dx * cos - dy * sin, y + dx * sin + dy * cos]
}

/** A quarter turn of the page, whose frame was `width` by `height` before: everything stays on the same spot of the paper. */
export function xoayChuThich(
  { annotations }: { annotations: Annotation[] },
  clockwise: boolean,
  width: number,
  height: number,
) {
  const turned = ([x, y]: [number, number]): [number, number] => (clockwise ? [height - y, x] : [y, width - x])
  for (const one of annotations)
    if (one.kind === 'pen') one.points = one.points.map(turned)
    else if (one.kind === 'text' || one.kind === 'picture') {
      ;[one.x, one.y] = turned([one.x, one.y])
      one.angle = ((one.angle ?? 0) + (clockwise ? 90 : 270)) % 360
    } else {
      const [a, b] = [turned([one.x, one.y]), turned([one.x + one.w, one.y + one.h])]
      ;[one.x, one.y] = [Math.min(a[0], b[0]), Math.min(a[1], b[1])]
      ;[one.w, one.h] = [Math.abs(a[0] - b[0]), Math.abs(a[1] - b[1])]
    }
}

/** Moves it from where it was when the gesture began. */
export function moveAnnotation(one: Annotation, from: Annotation, dx: number, dy: number) {
  if (one.kind === 'pen') one.points = (from as DrawnLine).points.map(([x, y]) => [x + dx, y + dy])
  else {
    one.x = (from as Box).x + dx
    one.y = (from as Box).y + dy
  }
}

const LEAST_SIZE = 6

export function resizeAnnotation(one: PictureNote | BoxNote, from: PictureNote | BoxNote, dx: number, dy: number) {
  // A turned picture grows along its own sides.
  const angle = (-(('angle' in from && from.angle) || 0) * Math.PI) / 180
  const [across, down] = [dx * Math.cos(angle) - dy * Math.sin(angle), dx * Math.sin(angle) + dy * Math.cos(angle)]
  one.w = Math.max(LEAST_SIZE, from.w + across)
  one.h = one.kind === 'picture' ? (one.w * from.h) / from.w : Math.max(LEAST_SIZE, from.h + down)
}

/** The paper behind a photographed signature becomes transparent, the ink stays. */
export function clearPaper(pixels: Uint8ClampedArray) {
  for (let at = 0; at < pixels.length; at += 4) {
    const darkest = Math.min(pixels[at]!, pixels[at + 1]!, pixels[at + 2]!)
    if (darkest > 215) pixels[at + 3] = 0
    else if (darkest > 170) pixels[at + 3] = Math.round((pixels[at + 3]! * (215 - darkest)) / 45)
  }
}

/** Draws them on a canvas at a scale; `picture` answers what has been decoded. */
export function drawAnnotations(
  context: CanvasRenderingContext2D,
  all: readonly Annotation[],
  k: number,
  picture: (src: string) => CanvasImageSource | undefined,
) {
  for (const one of all) {
    context.save()
    if (one.kind === 'pen') {
      context.strokeStyle = one.colour
      context.lineWidth = one.lineWidth * k
      context.lineCap = context.lineJoin = 'round'
      context.beginPath()
      for (const [x, y] of one.points) context.lineTo(x * k, y * k)
      context.stroke()
    } else if (one.kind === 'text' || one.kind === 'picture') {
      context.translate(one.x * k, one.y * k)
      context.rotate(((one.angle ?? 0) * Math.PI) / 180)
      if (one.kind === 'picture') {
        const decoded = picture(one.src)
        if (decoded) context.drawImage(decoded, 0, 0, one.w * k, one.h * k)
      } else {
        context.fillStyle = one.colour
        context.font = `${one.isBold ? 'bold ' : ''}${one.fontSize * k}px "Times New Roman", Times, serif`
        for (const [at, line] of one.text.split('\n').entries())
          context.fillText(line, 0, one.fontSize * k * baselineOf(at))
      }
    } else {
      const place = [one.x * k, one.y * k, one.w * k, one.h * k] as const
      if (one.kind === 'frame') {
        context.strokeStyle = one.colour
        context.lineWidth = one.lineWidth * k
        context.strokeRect(...place)
      } else {
        context.globalAlpha = one.kind === 'highlight' ? HIGHLIGHT_OPACITY : 1
        context.fillStyle = one.kind === 'highlight' ? HIGHLIGHT_COLOUR : '#fff'
        context.fillRect(...place)
      }
    }
    context.restore()
  }
}
