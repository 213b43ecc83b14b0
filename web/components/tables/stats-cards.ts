// A row of figures with an icon: `StatsCards.create('stock', { cards })`, then `update({ total: 12 })`.
import { html, nothing, render } from 'lit-html'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'

const variants = {
  warning: 'sc-card sc-warning',
  danger: 'sc-card sc-danger',
  success: 'sc-card sc-success',
  info: 'sc-card sc-info',
  accent: 'sc-card sc-accent',
}

export interface Card {
  id: string
  label: unknown
  icon?: unknown
  variant?: keyof typeof variants
}

export interface Cards {
  /** Cards that are not named keep their value. */
  update: (values: Record<string, unknown>) => void
}

const look = `
.sc-grid { display: grid; gap: 15px; grid-template-columns: repeat(auto-fit, minmax(140px, 1fr)); }
.sc-card { --sc: var(--k-c4); padding: .65rem .9rem .7rem; background: var(--k-ok-soft); border: 1px solid var(--k-line); border-left: 4px solid var(--sc); border-radius: var(--bs-border-radius); }
.sc-icon { font-size: 1.3rem; line-height: 1.3; }
.sc-value { font-size: 1.65rem; font-weight: 700; line-height: 1.25; font-variant-numeric: tabular-nums; color: var(--sc); }
.sc-sub { color: var(--k-quiet); }
.sc-clickable { cursor: pointer; }
.sc-warning { --sc: var(--k-warn); background: var(--k-warn-soft); } .sc-danger { --sc: var(--k-bad); background: var(--k-bad-soft); }
.sc-success { --sc: var(--k-ok); background: var(--k-ok-soft); } .sc-info { --sc: var(--k-info); background: var(--k-info-soft); }
.sc-accent { --sc: var(--k-c4); background: #f3eaf8; }`

const instances = new Map<string, { box: HTMLElement; cards: Cards }>()

function create(containerId: string, { cards }: { cards: readonly Card[] }): Cards {
  const box = document.getElementById(containerId)
  if (!box) throw new Error(`There is no element '${containerId}'.`)
  if (!document.getElementById('statscards-styles')) {
    const style = document.createElement('style')
    style.id = 'statscards-styles'
    style.textContent = look
    document.head.append(style)
  }
  box.replaceChildren()
  const values: Record<string, unknown> = {}
  const draw = () =>
    render(
      html`<div class="sc-grid">
        ${cards.map(
          ({ id, label, icon, variant }) =>
            html`<div class=${variant ? variants[variant] : 'sc-card'} data-card=${id}>
              ${icon ? html`<div class="sc-icon" aria-hidden="true">${icon}</div>` : nothing}
              <div class="sc-value">${id in values ? shown(values[id]) : '—'}</div>
              <div class="sc-label">${label}</div>
            </div>`,
        )}
      </div>`,
      box,
    )
  draw()
  const instance = {
    update(changed: Record<string, unknown>) {
      Object.assign(values, changed)
      draw()
    },
  }
  instances.set(containerId, { box, cards: instance })
  return instance
}

/** A text stays as it is, so that a figure handed over as "12.5" keeps its point. */
function shown(value: unknown) {
  if (value === null || value === undefined) return '0'
  return typeof value === 'number' ? showNumber(value) : String(value)
}

/** The cards of this container, or null when it has none (any more). */
function getInstance(containerId: string) {
  const known = instances.get(containerId)
  return known && known.box === document.getElementById(containerId) ? known.cards : null
}

export const StatsCards = { create, getInstance }

publish({ StatsCards })
