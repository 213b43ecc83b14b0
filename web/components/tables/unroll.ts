// The rows of a long list: the first ones and how many more there are (`capped`), or as far as somebody has scrolled
// (`unroll`): the next ones are drawn shortly before they come into view.
import { html, nothing } from 'lit-html'
import { Directive, directive } from 'lit-html/directive.js'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { alone } from './alone'
import { narrow } from '#components/page/narrow'
import { onPaper } from '#components/print/paper'
import { searchState } from '#components/page/drawing'
import { redraw } from '#components/screens'
import { steadyRows } from './steady-rows'

const idOf = (row: unknown) => (row as { id?: unknown } | null)?.id

export type Unrolled = ReturnType<typeof unroll>

/** Rows that are drawn at once. On a phone each is a card. */
const STEP = narrow.matches ? 20 : 30
/** The first time this part of them: two cards, to which those that fill the screen come in the next frames, or fifteen lines. */
const FIRST = narrow.matches ? 10 : 2
/** A line of a tree takes less than a card. */
const TREE_STEP = 10 * STEP
/** How far below the screen the next ones begin. */
const AHEAD = '500px'
/** Until they have come, nothing that stands below the list is where a finger finds it and loses it again. */
const ROOM = 'height:100vh;vertical-align:top'

const roomOf = (columns: number | 'li') =>
  columns === 'li'
    ? html`<li role="none" style=${ROOM}></li>`
    : columns
      ? html`<tr>
          <td colspan=${columns} data-label="" style=${ROOM}><span></span></td>
        </tr>`
      : html`<div style="grid-column:1/-1;${ROOM}"></div>`

/**
 * `const more = unroll()` beside the list's state; in its table body `${more(lots, 8, lotRow, 'lô')}`, with the number of
 * columns: 0 for cards in a grid.
 */
export function unroll(step = STEP, byId = true) {
  const few = Math.ceil(step / FIRST)
  let most = few
  const own = alone()
  /** Does the view read something for the rows that are drawn? */
  let isFollowed = false
  const grow = () => {
    most += Math.min(most, step)
    if (isFollowed) redraw()
    else own.redraw()
  }
  let watched: Element | undefined
  const observer =
    typeof IntersectionObserver === 'function'
      ? new IntersectionObserver(
          (entries) => {
            const end = entries.at(-1)!
            if (!end.isIntersecting) return
            grow()
            // It says nothing more of an end that is still near.
            observer!.unobserve(end.target)
            requestAnimationFrame(() => watched && observer!.observe(watched))
          },
          { rootMargin: AHEAD, scrollMargin: AHEAD } as IntersectionObserverInit, // the latter in boxes that scroll by themselves
        )
      : undefined
  const watch = (end: Element | undefined) => {
    if (watched) observer?.unobserve(watched)
    watched = end
    if (end) observer?.observe(end)
  }
  const end = ref(watch)
  const steady = steadyRows()
  /** What stood there last, by its id. */
  let before = new Set<unknown>()
  /** After another choice or order the list begins anew, however far somebody had scrolled; a new row on top leaves it as long. */
  const isOther = (rows: readonly unknown[]) => {
    const top = rows.slice(0, Math.min(before.size, Math.ceil(step / 2))) // those that grow it are no others
    return most > few && top.filter((row) => !before.has(idOf(row))).length > top.length / 2
  }

  const first = <Row>(rows: readonly Row[]) => {
    if (searchState.anew) most = few
    return onPaper.matches ? rows : rows.slice(0, most)
  }
  /** As far as they are drawn: for what is read for them. */
  const drawn = <Row>(rows: readonly Row[]) => {
    isFollowed = true
    return first(rows)
  }

  /** As far as this row: somebody has asked for it. */
  const reach = (place: number) => void (most = Math.max(most, place + few))

  const content = <Row>(
    rows: readonly Row[],
    columns: number | 'li',
    row: (row: Row, place: number) => unknown,
    unit: string | ((rest: number) => string) = 'dòng',
    key?: (row: Row) => unknown,
    last: unknown = nothing,
  ) => {
    if (isOther(rows)) most = few
    const shown = first(rows)
    before = new Set(shown.map(idOf))
    const same = key ?? steady(shown)
    const keyOf = (one: Row) => (key || !byId ? undefined : idOf(one)) ?? same(one)
    const rest = rows.length - shown.length
    const room = narrow.matches && observer && most < step ? ROOM : ''
    const further = () =>
      html`<button type="button" class="btn btn-link text-secondary" @click=${grow}>
        ${typeof unit === 'string' ? `… và ${rest} ${unit} nữa` : unit(rest)}
      </button>`
    return html`${repeat(shown, keyOf, row)}
    ${
      rest <= 0
        ? last
        : columns === 'li'
          ? html`<li role="none" ${end} style=${room || nothing}>${further()}</li>`
          : columns
            ? html`<tr ${end}>
                <td colspan=${columns} data-label="" style=${room || nothing}>${further()}</td>
              </tr>`
            : html`<div ${end} style="grid-column:1/-1;${room}">${further()}</div>`
    }`
  }
  const body = <Row>(...list: Parameters<typeof content<Row>>) =>
    own.part(() => content(...list), narrow.matches && list[0].length > few ? roomOf(list[1]) : undefined)
  return Object.assign(body, { drawn, reach })
}

type Row = unknown
type Listed = [
  rows: readonly Row[],
  columns: number | 'li',
  row: (row: Row, place: number) => unknown,
  key: ((row: Row) => unknown) | undefined,
  all: number,
  last: unknown,
]
/** The same for a list without a state of its own. */
class Gradually extends Directive {
  private more: Unrolled | undefined
  render(...[rows, columns, row, key, all, last]: Listed) {
    // Thirty columns take as long to draw as three tables. Not by their ids: a computed list may name one record twice.
    const more = (this.more ??= unroll(columns === 'li' ? TREE_STEP : columns > 20 ? STEP / 2 : STEP, false))
    return more(rows, columns, row, (rest) => `… và ${rest + all - rows.length} dòng nữa`, key, last)
  }
}
const gradually = directive(Gradually)

/** All rows of a list that may be long: as table rows (with the number of columns), cards (0) or items of a `ul` ('li'). */
export const longList = <Row>(
  rows: readonly Row[],
  columns: number | 'li',
  row: (row: Row, place: number) => unknown,
  key?: (row: Row) => unknown,
) => gradually(rows, columns, row as Listed[2], key as Listed[3], rows.length, nothing)

/**
 * The first rows of a long list, and how many more there are: `${capped(lots, 600, 8, lotRow, 'lô')}`; on paper all of them.
 * A function words the last line itself.
 */
export function capped<Row>(
  rows: readonly Row[],
  most: number,
  columns: number,
  row: (row: Row, place: number) => unknown,
  unit: string | ((rest: number) => string) = 'dòng',
  key?: (row: Row) => unknown,
) {
  const shown = onPaper.matches ? rows : rows.slice(0, most)
  const rest = rows.length - shown.length
  const last =
    rest > 0
      ? html`<tr>
          <td colspan=${columns} class="text-secondary">
            ${typeof unit === 'string' ? `… và ${rest} ${unit} nữa` : unit(rest)}
          </td>
        </tr>`
      : nothing
  return gradually(shown, columns, row as Listed[2], key as Listed[3], rows.length, last)
}
