// Which lots of the garden map carry codes by which weighings, tanks and finished lots will not find them.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import type { Plot } from '#records/plots'
import { lotName } from './lot-matching'

export interface CodeFault {
  what: string
  plots: Plot[]
}

/** `inCatalog`: these lots must stand in the lot catalog; partners' plots do not. */
export function codeFaults(plots: readonly Plot[], inCatalog: boolean): CodeFault[] {
  // Plots without a code stay out, or they would all meet under the empty one and count as a
  // shared code.
  const byCode = new Map<string, Plot[]>()
  for (const plot of plots) if (plot.code) byCode.set(plot.code, [...(byCode.get(plot.code) ?? []), plot])
  // Pieces of one lot may share a code. "10-1" and "10.1", both of 2012, are one kind; the same
  // name with 2012 and 2020 makes two.
  const kinds = (group: Plot[]) => new Set(group.map(({ name, year }) => `${lotName(name)}|${year}`)).size
  const faults = [
    { what: 'Không có mã lô', plots: plots.filter(({ code }) => !code) },
    { what: 'Mã không có trong danh mục lô', plots: inCatalog ? plots.filter((one) => one.code && !one.loCode) : [] },
    { what: 'Một mã dùng cho nhiều lô khác nhau', plots: [...byCode.values()].filter((one) => kinds(one) > 1).flat() },
  ]
  // Kinds of fault without plots are dropped, so an empty result means that nothing was found, and
  // showCodeCheck relies on that. One plot can stand under several kinds.
  return faults.filter((fault) => fault.plots.length)
}

function openCheckDialog(title: unknown, content: unknown) {
  return openDialog({ id: 'eudrKiemMaOv', title, size: 'lg', leaveOutside: true, body: () => content })
}

export function showCodeCheck(plots: readonly Plot[], inCatalog: boolean, focus: (id: string) => void) {
  const faults = codeFaults(plots, inCatalog)
  // The click handler uses the dialog declared further down, which works because it runs only
  // after openDialog has returned. The dialog closes before the plot is focused.
  const lotButton = ({ id, code, name }: Plot) =>
    html`<button
      type="button"
      class="btn btn-sm btn-outline-secondary"
      @click=${() => {
        dialog.close()
        focus(id)
      }}
    >
      ${code || name || id}
    </button>`
  const dialog = openCheckDialog(
    `🔎 Kiểm mã ${plots.length} lô`,
    faults.length
      ? faults.map(
          ({ what, plots: found }) =>
            html`<h3 class="h6">${what} (${found.length})</h3>
              <div class="d-flex flex-wrap gap-1 mb-3">${found.map(lotButton)}</div>`,
        )
      : html`<p class="m-0">✅ ${inCatalog ? 'Mọi lô đều có mã và khớp danh mục lô.' : 'Mọi lô đều có mã riêng.'}</p>`,
  )
}
