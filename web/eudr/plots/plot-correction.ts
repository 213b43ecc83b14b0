// Corrects what the traceability data say of one plot; the shared garden map stays as it is.
import { html } from 'lit-html'
import { choices, suggestions } from '#components/choices'
import { type Dialog, openDialog } from '#components/dialog'
import { settleNumber, typedNumber } from '#components/fields/number-field'
import { saveForm } from '#components/forms/save-form'
import { redraw, typed } from '#components/screens'
import { passesDeclaration } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { EudrAudit } from '#eudr/audit'
import { me } from '#utils/me'
import { applyOverride, classifyPlot, overrideKey } from './plot-records'
import { EudrPlots, plotOverrides } from './plots'
import { trySave } from '#eudr/toll/toll-parts'
import { PLOT_OVERRIDE_FIELDS, PLOT_OVERRIDES, type PlotOverride } from '#records/plots'
import { thisMoment } from '#utils/dates'
import { db, doc } from '#utils/db'
import { changedFields } from '#utils/together/merged-members'
import { changed } from '#utils/news'

/**
 * Asked when the dialog opens and again when it saves.
 */
export const mayCorrect = () => me.isAdmin

/**
 * Undefined while no dialog is open, which turns savePlotEdit and closePlotEdit into calls without
 * effect.
 */
let dialog: Dialog | undefined
/** What the dialog first showed. */
let shown: Partial<PlotOverride> = {}

/**
 * Searches the current list each time, so that saving works on the plot held then and not on the
 * one from when the dialog opened.
 */
const heldPlot = (id: string) => EudrPlots.getPlots().find((plot) => plot.id === id)

export function openPlotEdit(id: string) {
  if (!mayCorrect()) return
  const plot = heldPlot(id)
  if (!plot) return showToast('Không tìm thấy lô', 'error')
  const { code, name, team, area, year, certificate = '' } = plot
  // Kept as the text the inputs show, because save compares it with typed text: the year 2010 is
  // held as "2010", a missing year or an area of 0 as "".
  shown = { name, team, area: area ? typedNumber(area) : '', year: String(year ?? ''), certificate }
  // Only suggestions: the input also takes a team that no plot has yet.
  const teams = [...new Set(EudrPlots.getPlots().map((one) => one.team))].filter(Boolean).sort()
  // Only decimal fields have their number settled on change; the year is numeric and stays as
  // typed.
  const field = (of: string, label: string, value: unknown, more = {}) => {
    const { list = '', mode = 'text' } = more as { list?: string; mode?: string }
    return html`<div class="col-md-6">
      <label class="form-label" for=${of}>${label}</label>
      <input
        class="form-control"
        id=${of}
        inputmode=${mode}
        list=${list}
        autocomplete="off"
        .value=${unlessTyped(value)}
        @change=${({ target }: Event) => mode === 'decimal' && settleNumber(target as HTMLInputElement)}
      />
    </div>`
  }
  dialog = openDialog({
    id: 'eudrPlotEditModal',
    title: html`<span id="plotEditTitle">Sửa lô ${code || name || id}</span>`,
    // The hidden input carries the plot's id to save, which gets no arguments.
    body: () =>
      html`<input type="hidden" id="plotEditId" .value=${id} />
        <div class="row g-3">
          ${field('plotEditName', 'Tên lô', name)} ${field('plotEditTeam', 'Đội', team, { list: 'plotEditTeams' })}
          <datalist id="plotEditTeams">${suggestions(teams)}</datalist>
          ${field('plotEditArea', 'Diện tích (ha)', shown.area, { mode: 'decimal' })}
          ${field('plotEditYear', 'Năm trồng', year ?? '', { mode: 'numeric' })}
          <div class="col-md-6">
            <label class="form-label" for="plotEditCert">Chứng chỉ</label>
            <select class="form-select" id="plotEditCert" .value=${unlessTyped(certificate)}>
              ${choices(
                [...new Set(['PEFC', 'CS', certificate])]
                  .filter(Boolean)
                  .map((value) => ({ value, label: value === 'CS' ? 'CS (XP)' : value })),
                undefined,
                '—',
              )}
            </select>
          </div>
        </div>
        <p class="form-text mb-0">
          Chỉ sửa dữ liệu truy xuất, bản đồ vườn dùng chung giữ nguyên. Ô để trống lấy lại giá trị gốc ở lần tải sau.
        </p>`,
    save: { label: 'Lưu lô', run: () => trySave(save) },
    closed: () => (dialog = undefined),
  })
}

export const savePlotEdit = async () => dialog?.save()
export const closePlotEdit = () => dialog?.close()

/**
 * From the stored field to its input, so that the declaration check and saveForm can each find the
 * input a field belongs to.
 */
const inputs: Record<string, string> = {
  name: 'plotEditName',
  team: 'plotEditTeam',
  area: 'plotEditArea',
  year: 'plotEditYear',
  certificate: 'plotEditCert',
}

/**
 * Checks first, then stores, and only then changes what the page holds. If the right, the plot or
 * the declaration check fails, it returns false with nothing written; if storing throws, the plot
 * in memory stays as it was.
 */
async function save() {
  const plot = mayCorrect() && heldPlot(typed('plotEditId'))
  if (!plot) return false
  const key = overrideKey(plot)
  const { tollPartnerId, id, code } = plot
  const values = {
    name: typed('plotEditName'),
    team: typed('plotEditTeam'),
    area: typed('plotEditArea'),
    year: typed('plotEditYear'),
    certificate: typed('plotEditCert'),
  }
  // Only fields that differ from what was first shown are checked and written, so an untouched
  // value of the map does not become a correction.
  const typedAnew = changedFields(values, shown)
  if (!(await passesDeclaration(dialog!, PLOT_OVERRIDE_FIELDS, typedAnew, (name) => inputs[name]))) return false
  // The code, or the id for a plot without one, goes along even when no field was changed; the
  // partner only when the plot has one.
  const mine = { ...(tollPartnerId && { tollPartnerId }), code: code || id, ...typedAnew }
  // Handed to saveForm apart from the typed fields, and joined with them for the audit log and the
  // copy in memory.
  const stamps = {
    updatedAt: thisMoment().toISOString(),
    updatedBy: me.name,
  }
  const fields: PlotOverride = { ...mine, ...stamps }
  await saveForm<PlotOverride>({
    at: doc(db, PLOT_OVERRIDES, key),
    settings: true,
    shown,
    mine,
    stamps,
    idOf: (name) => inputs[name],
  })
  // Has to be read before the entry is replaced below: it decides between "create" and "update"
  // and gives the log its earlier state.
  const before = plotOverrides[key]
  // Not awaited, so the dialog does not wait for the log.
  void EudrAudit.log(before ? 'update' : 'create', PLOT_OVERRIDES, key, before ?? null, fields)
  // Earlier corrections stay: with a name corrected before and only the year typed now, the entry
  // holds both.
  plotOverrides[key] = { ...before, ...fields }
  // Changes the plot in the list itself, and before classifyPlot, which then works on the
  // corrected values.
  applyOverride(plot, plotOverrides[key])
  classifyPlot(plot)
  if (tollPartnerId) EudrPlots.clearTollCache(tollPartnerId)
  // Comes after the plot is corrected and the partner's cache cleared, so that whoever reacts
  // reads the new values.
  changed('plots')
  redraw()
  showToast(`Đã lưu sửa lô ${code || plot.name}`, 'success')
  return true
}
