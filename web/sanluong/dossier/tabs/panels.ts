// The lot's tapping panels and who taps them.
import { html, nothing } from 'lit-html'
import { table } from '#components/tables/plain-table'
import { empty } from '#components/screens'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { groupBySession, panelRow, type PanelRow } from '#sanluong/dossier/panel-rows'
import { type DossierContext, type DossierRecord, visiblePanels } from '#sanluong/dossier/record'
import { addDossierTab } from '#sanluong/dossier/state'

/**
 * Registers the tab that lists a lot's panels by session, with their workers, and tells the diary
 * when they took effect. The badge, the diary events and the list all start from `visiblePanels`,
 * so they cover the same panels and keep to what the person may see. `panelRow` then turns each
 * panel into plain texts and `groupBySession` orders them. The code for printing and exporting is
 * imported only when one of its buttons is pressed.
 */
const papers = () => import('#sanluong/dossier/panel-papers')

addDossierTab({
  id: 'phancao',
  icon: '👷',
  label: 'Phần cạo · Công nhân',
  order: 4,
  badge: (lot, context) => visiblePanels(lot, context).list.length || '',
  render,
  // Gives one event per starting day instead of one per panel: three panels from 2024-01-05 and
  // one from 2024-06-01 make two events, with counts 3 and 1.
  events(lot, context) {
    const days = new Map<string, number>()
    for (const panel of visiblePanels(lot, context).list) {
      const { from } = panelRow(panel, context)
      days.set(from, (days.get(from) ?? 0) + 1)
    }
    // The order does not matter here, as the diary sorts, and it drops events whose day is empty.
    return [...days].map(([day, count]) => ({ day, icon: '✂️', text: `Phân công ${count} phần cạo` }))
  },
  actions: {
    'pc-in': async (lot, context) => (await papers()).printPanels(lot, context),
    'pc-xlsx': async (lot, context) => (await papers()).exportPanels(lot, context),
  },
})

function render(lot: DossierRecord, context: Partial<DossierContext>) {
  const { list, hidden, blocked } = visiblePanels(lot, context)
  // Must come before the empty case below: a blocked person also gets an empty list, but would be
  // told that the lot has no panels in their scope.
  if (blocked) return empty('Bạn không có quyền xem phần cạo.', nothing, '🔒')
  const rows = list.map((panel) => panelRow(panel, context))
  // A row has an empty `worker` when neither the panel nor `workerName` gives a name.
  const vacant = rows.filter(({ worker }) => !worker).length
  // Tells only how many panels are out of scope, nothing about them or their workers.
  const outside = hidden
    ? html`<p class="text-secondary mt-2 mb-0">Có ${hidden} phần cạo ngoài phạm vi bạn được xem.</p>`
    : nothing
  // Lit renders an array item by item, so the count of hidden panels follows the empty notice and
  // helps to explain it.
  if (!rows.length) return [empty('Lô này chưa có phần cạo trong phạm vi bạn được xem.', nothing, '✂️'), outside]
  return html`<div class="k-bar mb-3">
      <span
        ><b>${rows.length}</b> phần cạo · <b>${new Set(rows.map((row) => row.workerCode || row.worker)).size}</b> công
        nhân${vacant ? html` · <b class="text-danger">${vacant}</b> phần trống` : nothing}</span
      >
      <button type="button" class="btn btn-outline-secondary btn-sm k-push" data-act="pc-in">🖨 In danh sách</button>
      <button type="button" class="btn btn-outline-secondary btn-sm" data-act="pc-xlsx">⤓ Xuất Excel</button>
    </div>
    ${groupBySession(rows).map(([session, panels]) => part(session, panels))} ${outside}`
}

/**
 * The rows arrive in walking order and are not sorted again. The test for 'Chính' relies on the
 * exact text that `panelRow` writes for main panels; if that text changes, each main panel would
 * show its kind too. A number of null leaves its cell blank.
 */
const part = (session: string, rows: PanelRow[]) =>
  html`<h3 class="h6 mt-3">Phiên ${session || '(chưa ghi)'} · ${rows.length} phần</h3>
    ${table({
      columns: [
        { label: 'Phần', show: ({ number }) => html`<b>${number}</b>`, number: true },
        {
          label: 'Công nhân',
          show: ({ worker, workerCode }) =>
            html`${worker || html`<span class="text-danger">— trống —</span>`}
            ${workerCode ? html`<small class="text-secondary">${workerCode}</small>` : nothing}`,
        },
        {
          label: 'Mã phần cạo',
          show: ({ code, kind }) =>
            html`${code}${kind === 'Chính' ? nothing : html` <small class="text-secondary">(${kind})</small>`}`,
        },
        { label: 'Ha', show: ({ area }) => showNumber(area, 2), number: true },
        { label: 'Hiệu lực từ', show: ({ from }) => showDay(from) },
      ],
      rows,
    })}`
