// What stands further down a long screen gets a frame of its own at its first drawing, so that the whole does not hold the
// page up: `${drawLater(() => table(rows))}`. Once it is there it is drawn with the rest. `inParts` does so with the options of
// a long select (`longChoices`), or with all rows of a register that has some hundred: `${inParts(all, (some) => rows(some))}`.
import { noChange, nothing } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { type ChildPart, directive } from 'lit-html/directive.js'
import { afterFrame } from '#utils/page/idle'
import { onPaper } from '#components/print/paper'
import { afterDrawing, gradually, isFull } from '#components/page/drawing'
import type { View } from '#components/screens'

const waiting = new Set<{ come: () => void }>()
let isPlanned = false
/** One in each frame. */
function next() {
  if (isPlanned || !waiting.size) return
  isPlanned = true
  // Somebody waits for it: it stands behind a frame, but behind none of the page's other work.
  afterFrame(() => {
    isPlanned = false
    const [first] = waiting
    if (first) {
      waiting.delete(first)
      try {
        gradually(() => first.come())
      } catch (error) {
        console.error(error) // those behind it come all the same
      }
    }
    next()
  })
}

/** Gets a frame of its own. */
export function comesLater(one: { come: () => void }) {
  waiting.add(one)
  next()
}

class Behind extends AsyncDirective {
  private stands = false
  private view: View = () => nothing
  /**
   * `atOnce`: it stood there before, and is drawn anew. The same call in both cases keeps its fields. `inTurn`: also what stands
   * there waits for its frame where a phone has had enough in this one. That is for forms in which people type; the rows of a
   * list that is being read would come later.
   */
  render(view: View, atOnce = false, inTurn = false) {
    this.view = view
    const stays = inTurn && this.stands && isFull()
    this.stands ||= atOnce || onPaper.matches
    if (this.stands && !stays) {
      waiting.delete(this)
      return view()
    }
    comesLater(this)
    return stays ? noChange : nothing
  }
  come() {
    if (!this.isConnected) return
    this.stands = true
    this.setValue(this.view())
    afterDrawing()
  }
}
export const drawLater = directive(Behind)

const BATCH_SIZE = 250
class Growing extends AsyncDirective {
  private most = 0
  private step = BATCH_SIZE
  private view: View = () => nothing
  render<One>(all: readonly One[], draw: (some: readonly One[]) => unknown, step = BATCH_SIZE, first = step) {
    this.step = step
    this.most = Math.max(this.most, first)
    this.view = () => {
      if (onPaper.matches) this.most = all.length
      if (this.most < all.length) waiting.add(this)
      return draw(all.slice(0, this.most))
    }
    const begun = this.view()
    next()
    return begun
  }
  private followed: Node | undefined
  /** Whoever opens a select finds all of its options. */
  override update({ parentNode: box }: ChildPart, args: Parameters<Growing['render']>) {
    if (box instanceof HTMLSelectElement && this.followed !== box) {
      this.followed = box
      for (const type of ['pointerdown', 'keydown'])
        box.addEventListener(type, () => waiting.delete(this) && this.come(Infinity))
    }
    return this.render(...args)
  }
  come(more = this.step) {
    if (!this.isConnected) return
    this.most += more
    this.setValue(this.view())
  }
}
export const inParts = directive(Growing) as <One>(
  all: readonly One[],
  draw: (some: readonly One[]) => unknown,
  step?: number,
  first?: number,
) => unknown
