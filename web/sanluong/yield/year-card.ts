// What the cards of yearly figures in the settings share: their year, how far their data are, and who may write.
import { html, nothing, type TemplateResult } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { failure, redraw, skeleton } from '#components/screens'
import { today, thisYear } from '#utils/dates'
import { askBeforeLeaving } from '#utils/page/leaving'
import { me } from '#utils/me'
import { notify } from '#utils/notify'

export const MONTHS = Array.from({ length: 12 }, (_, at) => String(at + 1))

/** A card's year, and how far its data are. What could not be read is neither shown as empty nor saved over. */
interface Card {
  year: number
  state: 'loading' | 'failed' | 'ready'
  /** Something was typed that is not saved. */
  changed: boolean
}
export const monthNow = () => today().slice(5, 7)
const cards: Card[] = []
/** With what the card holds besides: of a copy nobody would know that something was typed. */
export function yearCard<More extends object>(more: More): Card & More {
  const one = { year: thisYear(), state: 'loading' as const, changed: false, ...more }
  cards.push(one)
  return one
}
askBeforeLeaving(() => cards.some(({ changed }) => changed))

/** Reads for the card's year; an answer for a year that was left meanwhile is dropped. */
export async function loadYearCard<Data>(of: Card, read: (year: number) => Promise<Data>, take: (data: Data) => void) {
  const { year } = of
  of.state = 'loading'
  redraw()
  try {
    const data = await read(year)
    if (of.year !== year) return
    take(data)
    of.state = 'ready'
    of.changed = false
  } catch (error) {
    console.error('[kế hoạch]', error)
    if (of.year === year) of.state = 'failed'
  }
  redraw()
}

export function refuseNonAdmin() {
  if (me.sees('garden.manage')) return false
  notify('Chỉ admin.', 'warning')
  return true
}

/** An auditor reads the cards and gets no buttons that write. */
export const writeButton = (label: string, run: () => unknown) => (me.writes ? busyButton(label, run) : nothing)
export const writableFields = (content: TemplateResult) => html`<fieldset ?disabled=${!me.writes}>${content}</fieldset>`

export const yearSelect = (of: Card, id: string, again: () => unknown) =>
  html`<select
    class="form-select w-auto"
    id=${id}
    aria-label="Năm"
    @change=${async ({ target }: Event) => {
      const year = Number((target as HTMLSelectElement).value)
      if (
        !of.changed ||
        (await showConfirm(`Số liệu năm ${of.year} vừa nhập chưa lưu. Bỏ và chuyển sang năm ${year}?`))
      ) {
        of.year = year
        await again()
      } else redraw()
    }}
  >
    ${choices(
      Array.from({ length: 5 }, (_, back) => String(thisYear() + 1 - back)),
      String(of.year),
    )}
  </select>`

export function yearCardBody(of: Card, again: () => unknown, content: () => unknown) {
  if (of.state === 'ready') return content()
  return of.state === 'loading'
    ? skeleton()
    : html`<div class="card-body">
        ${failure('Không tải được số liệu.', 'Kiểm tra mạng rồi thử lại.', () => void again())}
      </div>`
}

export const yearCardHead = (title: string, select: TemplateResult, below = false) =>
  html`<div class=${below ? 'card-header k-bar align-items-center border-top' : 'card-header k-bar align-items-center'}>
    <h2 class="h5 m-0">${title}</h2>
    <span class="k-push">${select}</span>
  </div>`
