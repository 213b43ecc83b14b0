// A camera that sees drawn people: real enough for the detector, and nobody's face.

interface Looks {
  /**
   * Red, green and blue from 0 to 255, kept as numbers because shade() scales them and the
   * attendance test compares the red.
   */
  skin: [number, number, number]
  hair: string
  /** Widths and lengths beside the usual face. */
  jaw?: number
  nose?: number
  brow?: number
  beard?: boolean
}
/**
 * The keys become ids and names at enrolment. The attendance test tells people apart by red with a
 * tolerance of 25, which 236 and 176 leave ample room for; a third person would also change its
 * counts.
 */
export const drawnPeople = {
  lanh: { skin: [236, 190, 156], hair: '#1c1310', jaw: 0.94, brow: 0.7 },
  hung: { skin: [176, 122, 86], hair: '#0c0a09', jaw: 1.12, nose: 1.35, brow: 1.6, beard: true },
} satisfies Record<string, Looks>

declare global {
  /** Who stands before the camera. */
  function stand(looks: Looks): HTMLCanvasElement
}

/** Runs in the page, before its own scripts: `context.addInitScript(drawnCamera)`. */
export function drawnCamera() {
  // The function travels to the page as source text, so its helpers must stand inside it. stand()
  // and the camera share this one canvas: drawing a person changes what the stream shows.
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: 640, height: 480 })
  const pen = canvas.getContext('2d')!

  function oval(x: number, y: number, width: number, height: number, colour: string) {
    pen.fillStyle = colour
    pen.beginPath()
    // An end angle of 7 is more than a full turn of about 6.28, so the oval closes.
    pen.ellipse(x, y, width, height, 0, 0, 7)
    pen.fill()
  }
  function line(colour: string, thick: number, ...[x, y, bendX, bendY, endX, endY]: number[]) {
    Object.assign(pen, { strokeStyle: colour, lineWidth: thick, lineCap: 'round' })
    pen.beginPath()
    pen.moveTo(x!, y!)
    // The curve goes only halfway towards the bend: an eyelid from -10 with its bend at -24 peaks
    // at -17.
    pen.quadraticCurveTo(bendX!, bendY!, endX!, endY!)
    pen.stroke()
  }

  globalThis.stand = ({ skin, hair, jaw = 1, nose = 1, brow = 1, beard }) => {
    // Capped at 255, since bright skin overshoots: for lanh, shade(1.1) turns 236, 190, 156 into
    // 255, 209, 172.
    const shade = (light: number, clear = 1) =>
      `rgba(${skin.map((part) => Math.min(255, Math.round(part * light))).join()},${clear})`
    const wide = 72 * jaw
    pen.fillStyle = '#7c957e'
    pen.fillRect(0, 0, 640, 480)
    pen.save()
    // From here the middle of the face is the origin and one unit is 1.3 pixels. restore() at the
    // end undoes this together with the clip and the filter, so the next person isn't drawn inside
    // this one's outline.
    pen.translate(320, 210)
    pen.scale(1.3, 1.3)
    // Drawn from back to front: hair, neck, shoulders and ears first, so that the face covers
    // their inner edges.
    oval(0, -18, wide + 14, 96, hair)
    pen.fillStyle = shade(0.72)
    pen.fillRect(-32, 60, 64, 80)
    oval(0, 165, 125, 55, '#445566')
    for (const side of [-1, 1]) oval(side * wide, 0, 10, 18, shade(0.85))
    const light = pen.createRadialGradient(-12, -12, 12, 0, 0, 112)
    light.addColorStop(0, shade(1.1))
    light.addColorStop(0.55, shade(1))
    light.addColorStop(1, shade(0.6))
    pen.fillStyle = light
    pen.beginPath()
    pen.moveTo(-wide, -20)
    pen.bezierCurveTo(-wide, -103, wide, -103, wide, -20)
    pen.bezierCurveTo(wide, 40, wide * 0.62, 96, 0, 98)
    pen.bezierCurveTo(-wide * 0.62, 96, -wide, 40, -wide, -20)
    pen.fill()
    // Whatever follows stays within the face: the beard reaches down to 108, but the chin ends at
    // 98.
    pen.clip()
    pen.fillStyle = hair
    pen.beginPath()
    pen.moveTo(-wide - 5, -98)
    pen.lineTo(wide + 5, -98)
    pen.lineTo(wide + 2, -35)
    pen.bezierCurveTo(wide * 0.7, -74, -wide * 0.4, -76, -wide - 2, -30)
    pen.fill()
    pen.filter = 'blur(3px)'
    for (const side of [-1, 1]) {
      oval(side * 29, -12, 20, 13, shade(0.72, 0.75))
      oval(side * 42, 28, 16, 13, 'rgba(200,90,80,.18)')
    }
    oval(0, 12, 9 * nose, 26, shade(1.16, 0.7))
    oval(12 * nose, 16, 5, 20, shade(0.7, 0.6))
    if (beard) {
      pen.globalAlpha = 0.75
      oval(0, 78, 52, 30, hair)
      oval(0, 42, 28, 6, hair)
      // Without this the eyes and the mouth would come out translucent as well.
      pen.globalAlpha = 1
    }
    pen.filter = 'blur(.6px)'
    for (const side of [-1, 1]) {
      const x = side * 29
      oval(x, -10, 14, 6.4, '#f4efe9')
      oval(x, -10, 6.3, 6.3, '#3a2415')
      oval(x, -10, 3, 3, '#000')
      line('#1d120c', 2.6, x - 14, -10, x, -24, x + 14, -10)
      line(hair, 5 * brow, x - 17, -29, x, -37, x + 17, -29)
      oval(side * 7 * nose, 32, 3.6, 2.4, shade(0.35, 0.85))
    }
    pen.fillStyle = beard ? '#7c4038' : '#b5484c'
    pen.beginPath()
    pen.moveTo(-24, 56)
    pen.quadraticCurveTo(0, 44, 24, 56)
    pen.quadraticCurveTo(0, 70, -24, 56)
    pen.fill()
    pen.restore()
    return canvas
  }
  // An own property hides the browser's method. Where mediaDevices is missing, the property lands
  // on a throwaway object instead of raising an error.
  Object.defineProperty(navigator.mediaDevices ?? {}, 'getUserMedia', {
    value: () => Promise.resolve(canvas.captureStream(10)),
  })
}
