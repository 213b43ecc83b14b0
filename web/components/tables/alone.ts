// A part of a view that also changes by itself, drawn alone then and not with the whole tab:
// `const list = alone()`, in the view `${list.part(() => html`…`)}`, and `list.redraw()` after a change that only it shows.
import { nothing } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive } from 'lit-html/directive.js'
import { comesLater } from './behind'
import { afterDrawing, isFull } from '#components/page/drawing'
import { redraw } from '#components/screens'

class Part extends AsyncDirective {
  private among: Set<Part> | undefined
  private content: () => unknown = () => {}
  private stands = false
  render(among: Set<Part>, content: () => unknown, room: unknown) {
    this.among = among.add(this)
    this.content = content
    if (!this.stands && isFull()) {
      comesLater(this)
      return room
    }
    this.stands = true
    return content()
  }
  come() {
    if (this.stands || !this.isConnected) return
    this.again()
    afterDrawing()
  }
  again() {
    this.stands = true
    this.setValue(this.content())
  }
  override disconnected() {
    this.among?.delete(this)
  }
  override reconnected() {
    this.among?.add(this)
  }
}
const part = directive(Part)

export function alone() {
  const shown = new Set<Part>()
  return {
    /** `room` keeps its place where a phone draws it a moment later. */
    part: (content: () => unknown, room: unknown = nothing) => part(shown, content, room),
    redraw() {
      if (!shown.size) return redraw()
      for (const one of shown) one.again()
      afterDrawing()
    },
  }
}
