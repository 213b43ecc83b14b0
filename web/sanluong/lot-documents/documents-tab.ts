// `SlTaiLieu`: the files of a lot.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { showAlert, showConfirm } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { empty, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { type DossierContext, type DossierRecord, SanluongDossier } from '#sanluong/dossier'
import { SanluongLoDocs, type StoredDocument } from './lot-documents'
import { showSize } from '#utils/offline/attachments'
import { showDay } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { publish } from '#utils/modules'

/** What is being uploaded, and the kind that is chosen for the next files. */
const state = { busy: '', kind: 'khac' }
/**
 * `render` reads the files once, outside its drawing function. After a deletion a mere redraw
 * would still list the removed file, so the tab is opened anew.
 */
const again = () => SanluongDossier.openTab('tailieu')
/** The person may be in another tab by the time a file has arrived. */
const refresh = () => SanluongDossier.refresh()

export const SlTaiLieu = {
  // The file field is hidden and exists only where `uploader` is drawn; without it the call does
  // nothing.
  pick: () => document.getElementById('td_file')?.click(),
  async up(field: HTMLInputElement) {
    // The lot is fixed here for the whole run, so files still go to it if the person opens another
    // dossier meanwhile.
    const lot = SanluongDossier.record()
    // Copied into an array before the field is cleared, because clearing it also empties the
    // browser's own file list.
    const files = [...(field.files ?? [])]
    // `busy` is shared by the whole module, so a second choice of files is ignored while a run is
    // going on.
    if (!lot || !files.length || state.busy) return
    field.value = '' // the same file can be chosen again
    // Read once, so changing the kind during an upload affects only the next run.
    const loai = state.kind || 'khac'
    let done = 0
    // One file after another. If the second of three fails, its alert comes up, the third is still
    // sent, and `done` ends at 2, which is enough for the success message.
    for (const [at, file] of files.entries()) {
      state.busy = `Đang tải ${at + 1}/${files.length}: ${file.name}…`
      redraw()
      try {
        await SanluongLoDocs.upload(lot.code, file, { loai })
        done++
      } catch (error) {
        await showAlert(`Không tải lên được "${file.name}":\n\n${reasonOf(error)}`)
      }
    }
    // Must come before the redraws: a text left here would keep the button disabled and make `up`
    // refuse further files.
    state.busy = ''
    if (done) showToast('Đã đính kèm tài liệu', 'success')
    refresh()
    redraw()
  },
  async del(id: string) {
    const lot = SanluongDossier.record()
    // Looks only among the files already loaded for the open lot. An id that is not there ends
    // quietly, before any question.
    const file = lot && SanluongLoDocs.loaded(lot.code)?.find((one) => one.id === id)
    if (!file || !(await showConfirm(`Xoá tài liệu "${file.ten}"?\nTệp trên máy chủ cũng bị xoá theo.`))) return
    try {
      await SanluongLoDocs.remove(file)
    } catch (error) {
      return showAlert(`Không xoá được: ${reasonOf(error)}`)
    }
    again()
  },
}

export async function render(lot: DossierRecord, { canEditLo }: Partial<DossierContext>) {
  const files = await SanluongLoDocs.load(lot.code)
  // Without a `canEditLo` in the context, editing is allowed; an answer of false is kept, as `??`
  // replaces only null and undefined.
  const mayEdit = canEditLo?.(lot) ?? true
  return () => [
    mayEdit ? uploader() : nothing,
    files.length
      ? html`<div class="d-grid gap-2">${files.map((file) => row(file, mayEdit))}</div>`
      : empty('Lô này chưa có tài liệu nào.', nothing, '📎'),
  ]
}

/**
 * A function, so that every drawing reads the current kind and progress text from `state`.
 */
const uploader = () =>
  html`<div class="k-bar align-items-end mb-3">
    ${selectField(
      'td_loai',
      'Loại tài liệu',
      choices(
        SanluongLoDocs.kinds().map(({ k, i, n }) => ({ value: k, label: `${i} ${n}` })),
        state.kind,
      ),
      (value) => (state.kind = value),
    )}
    ${button('📎 Đính kèm tài liệu', SlTaiLieu.pick, { look: 'btn btn-primary', disabled: !!state.busy })}
    <input
      type="file"
      id="td_file"
      multiple
      hidden
      aria-label="Tài liệu của lô"
      @change=${({ target }: Event) => SlTaiLieu.up(target as HTMLInputElement)}
    />
    <span id="td_status" role="status">${state.busy}</span>
  </div>`

/**
 * An unknown kind gets the name and icon of the last one, 'khac'. Empty details drop out before
 * joining, so no separator stands alone.
 */
function row({ id, ten, url, co, ngay, nguoi, loai }: StoredDocument, mayEdit: boolean) {
  const { i, n } = SanluongLoDocs.kindOf(loai)
  return html`<article class="sld-card">
    <div class="k-bar align-items-center">
      <a class="fw-semibold text-break py-2 py-md-0" href=${safeUrl(url)} target="_blank" rel="noopener">${i} ${ten}</a>
      ${
        mayEdit
          ? html`<button
              type="button"
              class="btn btn-link text-danger px-0 py-md-0 k-push"
              aria-label="Xoá ${ten}"
              @click=${() => SlTaiLieu.del(id)}
            >
              🗑 Xoá
            </button>`
          : nothing
      }
    </div>
    <small class="text-secondary">${[n, showSize(co), showDay(ngay), nguoi].filter(Boolean).join(' · ')}</small>
  </article>`
}

publish({ SlTaiLieu })
