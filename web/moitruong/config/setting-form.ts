// The fields of one setting: they follow what is stored until somebody types, and save what he changed.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { DocumentData } from '#utils/db'
import { askBeforeLeaving } from '#utils/page/leaving'
import { reasonOf } from '#utils/reason'
import { page } from '#moitruong/page'
import { save } from './store'

/** What the fields hold, by their names. */
export type Typed = Record<string, string>

/** `read`: the setting as the page knows it, and how that reads in the fields. */
export function settingForm<Stored extends DocumentData>(name: string, read: () => { shown: Stored; typed: Typed }) {
  let { shown, typed } = read()
  let first = JSON.stringify(typed)
  const isTouched = () => JSON.stringify(typed) !== first
  askBeforeLeaving(isTouched)
  return {
    /** As the page knew it when somebody began to type. */
    get shown() {
      return shown
    },
    get typed() {
      if (!isTouched()) {
        ;({ shown, typed } = read())
        first = JSON.stringify(typed)
      }
      return typed
    },
    /** False when nothing was stored. `take`: the page goes on by what stands there now. */
    async save(sent: Stored, take: (now: Stored) => void) {
      try {
        take(await save(name, shown, sent))
      } catch (error) {
        showToast(`Lỗi: ${reasonOf(error)}`, 'error')
        return false
      }
      first = JSON.stringify(typed)
      redraw()
      return true
    },
  }
}
type Form = Pick<ReturnType<typeof settingForm>, 'typed'>

export const mayEdit = () => page.isAdmin || (showToast('Chỉ Admin được sửa', 'error'), false)

export const write =
  (form: Form, name: string) =>
  ({ target }: Event) => {
    form.typed[name] = (target as HTMLInputElement).value
  }

interface Look {
  id?: string
  hint?: string
  tip?: string
}
export const field = (form: Form, name: string, label: string, { id, hint, tip }: Look = {}) =>
  html`<input
    class="form-control form-control-sm text-end"
    id=${id ?? nothing}
    inputmode="decimal"
    autocomplete="off"
    aria-label=${label}
    placeholder=${hint ?? nothing}
    title=${tip ?? nothing}
    .value=${live(form.typed[name] ?? '')}
    @input=${write(form, name)}
  />`

export const card = (title: string, body: unknown, button: unknown = nothing) =>
  html`<section class="card">
    <div class="card-header"><h2 class="h6 m-0">${title}</h2></div>
    ${body} ${button === nothing ? nothing : html`<div class="card-footer k-bar">${button}</div>`}
  </section>`
