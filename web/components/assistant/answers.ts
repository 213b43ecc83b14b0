// Answers as the panel shows them: text in a small markdown, with the charts and buttons that it carries in blocks.
import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { type BlockKind, blocksOf } from '#utils/assistant/protocol'
import { readNumber } from '#utils/numbers'
import { actionsOf, jsonIn } from './actions'
import { HoiAIBieuDo } from './charts'

const MAX_SUGGESTIONS = 3
/** These show as buttons under the answer, or not at all. */
const taken: BlockKind[] = ['report', 'template', 'list', 'purchase', 'qr', 'suggestions', 'reading', 'unanswered']

/** An answer without its blocks (charts stay), its suggestions, at most 3, and what is read aloud. */
export function tachGoiY(text: string): { text: string; suggestions: string[]; spoken: string } {
  const lists = jsonIn(text, 'suggestions').filter((list): list is unknown[] => Array.isArray(list))
  const gy = (lists.at(-1) ?? []).filter((one): one is string => typeof one === 'string' && !!one.trim())
  const spoken = [...text.matchAll(blocksOf('reading'))].at(-1)?.[1]?.trim() ?? ''
  const rest = taken.reduce((left, kind) => left.replace(blocksOf(kind), ''), text)
  return { text: rest, suggestions: gy.slice(0, MAX_SUGGESTIONS), spoken }
}

/** An answer as the panel shows it, with its buttons; also for answers in progress and in the log. */
export function answerView(text: string): unknown {
  const pieces = tachGoiY(text).text.split(blocksOf('chart')) // every second one is what stood in a block
  const chart = (spec: string) => guard([spec], () => unsafeHTML(HoiAIBieuDo.html(parsed(spec))))
  return html`${pieces.map((piece, at) => (at % 2 ? chart(piece) : markdown(piece)))}${actionsOf(text)}`
}
function parsed(spec: string): unknown {
  try {
    return JSON.parse(spec)
  } catch {
    return undefined
  }
}

// The markdown

const PAGE = String.raw`(?:index|app-[a-z0-9-]+)(?:[?#][\w/:?=&.#%-]{0,80})?`
/** An address that leads to a page of the suite. */
export const isPage = (address: string) => new RegExp(`^${PAGE}$`).test(address)
/** All other links stay as they were written. */
const marks = new RegExp(String.raw`\[([^\]]{1,80})\]\((${PAGE})\)|\*\*(.+?)\*\*|${'`([^`]+)`'}`)

function inline(text: string): unknown {
  const found = marks.exec(text)
  if (!found) return text
  const [all, label, page, bold, code] = found
  const shown = label
    ? html`<a href=${page!}>↗ ${inline(label)}</a>`
    : bold
      ? html`<b>${inline(bold)}</b>`
      : html`<code>${code}</code>`
  return html`${text.slice(0, found.index)}${shown}${inline(text.slice(found.index + all.length))}`
}

const isRow = (line: string) => /^\s*\|(.*\|)?\s*$/.test(line)
const isItem = (line: string) => /^\s*[-•*]\s+/.test(line)
const cellsOf = (line: string) =>
  line
    .trim()
    .replace(/^\||\|$/g, '')
    .split('|')
    .map((cell) => cell.trim())

function table(lines: string[]) {
  const [heads, ...rows] = lines.filter((line) => !/^[\s|:-]+$/.test(line)).map(cellsOf)
  if (!heads) return nothing
  const look = (cell: string) => (readNumber(cell.replaceAll('**', '')) === null ? nothing : 'k-num')
  const isFigures = heads.map((_, at) => rows.length > 0 && rows.every((row) => look(row[at] || '0') === 'k-num'))
  return html`<div class="k-scroll">
    <table class="table table-sm">
      <thead>
        <tr>
          ${heads.map((cell, at) => html`<th class=${isFigures[at] ? 'k-num' : nothing}>${inline(cell)}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${rows.map(
          (row) =>
            html`<tr>
              ${row.map((cell) => html`<td class=${look(cell)}>${inline(cell)}</td>`)}
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`
}

/** The text alone: tables, lists, headings, paragraphs. */
function markdown(text: string): unknown {
  const lines = text.split('\n')
  const shown: unknown[] = []
  for (let at = 0; at < lines.length;) {
    const line = lines[at]!
    const is = [isRow, isItem].find((kind) => kind(line))
    if (!is) {
      const heading = /^#{1,4}\s+(.*)$/.exec(line)?.[1]
      if (heading !== undefined) shown.push(html`<h3 class="hoiai-nhom">${inline(heading)}</h3>`)
      else if (line.trim()) shown.push(html`<p>${inline(line)}</p>`)
      at++
      continue
    }
    const from = at
    while (at < lines.length && is(lines[at]!)) at++
    const run = lines.slice(from, at)
    shown.push(
      is === isRow
        ? table(run)
        : html`<ul>
            ${run.map((item) => html`<li>${inline(item.replace(/^\s*[-•*]\s+/, ''))}</li>`)}
          </ul>`,
    )
  }
  return shown
}
