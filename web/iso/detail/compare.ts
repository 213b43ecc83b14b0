// Two revisions of a document side by side.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { allVersions, docOf } from '#iso/page'
import { PdfViewer } from '#iso/viewers/pdf-viewer'
import type { IsoDocument } from '#records/iso-documents'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'

/**
 * The common shape for an archived version and the document's present state, so the dialog can
 * treat both alike. A revision without an end day is shown as still in force.
 */
interface Revision {
  id: string
  name: string
  version: string
  note: string
  from?: string | null
  to?: string | null
  url?: string | null
  path?: string | null
}

/** The archived ones by their number, then the one in force. */
export function revisionsOf(doc: IsoDocument): Revision[] {
  const { currentVersion = '0', effectiveDate, pdfUrl, pdfPath } = doc
  // Signature backups are left out, as they are not revisions to compare. The filter also makes a
  // new array, so sorting does not disturb the shared list.
  const archived = allVersions
    .filter(({ parentDocId, isSignatureBackup }) => parentDocId === doc.id && !isSignatureBackup)
    .sort((a, b) => (a.version < b.version ? -1 : a.version > b.version ? 1 : 0))
    .map((one) => ({
      id: one.id,
      name: `Lần ${one.version || '?'} (${showDay(one.effectiveTo)})`,
      version: one.version,
      note: one.changeNote || 'Không có ghi chú',
      from: one.effectiveFrom,
      to: one.effectiveTo,
      url: one.pdfUrl,
      path: one.pdfPath,
    }))
  // This id serves as the option's value and the viewer's key, as the stored ids do for archived
  // versions, so it must never equal one of them.
  const now = {
    id: '__current__',
    name: `Lần ${currentVersion} (hiện tại)`,
    version: currentVersion,
    note: '(phiên bản hiện tại)',
  }
  // The present state is always last, and the list therefore never empty. openVersionCompare
  // relies on both. No end day is given here, so the dialog writes that it is current.
  return [...archived, { ...now, from: effectiveDate, url: pdfUrl, path: pdfPath }]
}

export function openVersionCompare(id: string) {
  const doc = docOf(id)
  if (!doc) return
  // Taken once on opening: the choices stay the same while the dialog is up, even if the document
  // changes meanwhile.
  const revisions = revisionsOf(doc)
  // Starts with the oldest on the left and the present one on the right. Without archived versions
  // both sides show the present one. The viewers are made here and not in the body, so a redraw
  // keeps them and what they have loaded.
  const sides = [revisions[0]!, revisions.at(-1)!].map((revision, at) => ({
    revision,
    viewer: new PdfViewer(`vcFrame${at ? 'B' : 'A'}`),
    look: at ? 'border-success' : 'border-warning',
  }))
  const load = ({ revision: { id: key, url, path }, viewer }: (typeof sides)[number]) =>
    void viewer.load(key, url ? { url, path } : undefined)
  openDialog({
    id: 'modalVersionCompare',
    title: `⇄ So sánh các lần soát xét của ${doc.docCode}`,
    size: 'xl',
    guard: false,
    // Runs again at each redraw and reads side.revision, which the select replaces. The handler
    // therefore sets the revision first, then loads its file, then redraws the notes and dates.
    body: () =>
      html`<div class="row g-3">
        ${sides.map(
          (side) =>
            html`<div class="col-12 col-lg-6">
              <select
                class="form-select mb-2"
                aria-label="Lần soát xét"
                @change=${({ target }: Event) => {
                  side.revision = revisions.find((one) => one.id === (target as HTMLSelectElement).value)!
                  load(side)
                  redraw()
                }}
              >
                ${choices(
                  revisions.map(({ id: value, name: label }) => ({ value, label })),
                  side.revision.id,
                )}
              </select>
              <div class="border-start border-4 ps-2 mb-2 ${side.look}">
                📜 <b>Lần ${side.revision.version}</b><br />${side.revision.note}<br />
                Hiệu lực: ${showDay(side.revision.from)} → ${showDay(side.revision.to) || 'hiện tại'}
              </div>
              ${side.viewer.view()}
            </div>`,
        )}
      </div>`,
    // Both viewers belong to this one opening, so they are closed with it.
    closed: () => sides.forEach(({ viewer }) => viewer.close()),
  })
  sides.forEach(load)
}

publish({ openVersionCompare })
