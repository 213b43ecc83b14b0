// A box in which a component draws by itself: `<div ${mount((box) => drawInto(box))}></div>`. The view around it
// leaves the box alone; what `make` answers is called when the box goes.
import { noChange } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive, type ElementPart } from 'lit-html/directive.js'

type Make = (box: HTMLElement) => (() => void) | void

class Mount extends AsyncDirective {
  private box: HTMLElement | undefined
  private make: Make | undefined
  private end: (() => void) | void = undefined

  render(_make: Make) {
    return noChange
  }

  override update({ element }: ElementPart, [make]: [Make]) {
    if (this.box) return noChange
    this.box = element as HTMLElement
    this.make = make
    // The box reaches the page after this call: charts and maps measure it.
    queueMicrotask(() => this.isConnected && (this.end = this.make?.(this.box!)))
    return noChange
  }

  override disconnected() {
    this.end?.()
    this.end = undefined
  }

  override reconnected() {
    this.end = this.make?.(this.box!)
  }
}

export const mount = directive(Mount)

/** The place for dialogs or toasts beside the page; made when the page has none. */
export function placeBeside(id: 'dialogs' | 'toasts') {
  let place = document.getElementById(id)
  if (!place) {
    place = document.createElement('div')
    place.id = id
    document.body.append(place)
  }
  return place
}
