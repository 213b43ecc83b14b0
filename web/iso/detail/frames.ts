// What the detail of a document shows beside its PDF: annexes and records, readers and QR code, versions and history.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { printInFrame } from '#components/print/print-frame'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { ATTACHMENT_TYPES, STEP_LABELS } from '#iso/constants'
import { formatFileSize } from '#iso/documents/files'
import { isUnread, sharesOf } from '#iso/documents/reading'
import { getDeptName, getDocAttachments, getPersonName, personLabel } from '#iso/names'
import { openRecordModal, openRecordModalForAttachment, openTemplateManager, viewOnlineRecord } from '#iso/operations'
import { allDocs, allReadAcks, allRecords, allVersions, docOf, isKnown, loaded, isIsoAdmin } from '#iso/page'
import { unknownVersions } from '#iso/unknown'
import { openStoredFile } from '#iso/viewers/office-viewer'
import { type Annex, ISO_STEPS, type IsoDocument, type IsoStep, type IsoVersion } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { instantOf, showDay, showDayTime } from '#utils/dates'
import { escapeHtml, safeUrl } from '#utils/html'
import { me } from '#utils/me'
import { saveFile } from '#utils/papers/save-file'
import { downloadVersionStamped } from './downloads'

/**
 * The rows come as finished templates. Their cells must match the heads in number and order, as
 * nothing here checks it.
 */
const table = (heads: string[], rows: unknown) =>
  html`<div class="k-scroll">
    <table class="table k-table k-stack tbl">
      <thead>
        <tr>
          ${heads.map((head) => html`<th>${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${rows}
      </tbody>
    </table>
  </div>`

/**
 * Without a url there is a dash instead of a button. The path and the confidential flag are passed
 * on to the viewer unchanged.
 */
const fileButton = (
  label: unknown,
  url: string | null | undefined,
  path: string | null | undefined,
  name: string,
  isConfidential = false,
) =>
  url
    ? button(label, () => openStoredFile({ url, path }, name, isConfidential), {
        look: 'btn btn-link text-start text-wrap',
      })
    : '—'

// ---- annexes and records

async function fillIn({ id: docId }: IsoDocument, { id: attachmentId, fileUrl, filePath, fileName }: Annex) {
  // The sheet editor is loaded on the click, so that showing the annexes does not have to wait for
  // it.
  const { openSheetEditor } = await import('#iso/sheets/sheet-editor')
  await openSheetEditor({ docId, attachmentId, fileUrl, filePath, fileName })
}

/**
 * The caller passes whatever belongs beside the heading as edit, and it is shown as given. The
 * rows follow the order of getDocAttachments.
 */
export function annexFrame(doc: IsoDocument, edit: unknown) {
  const annexes = getDocAttachments(doc)
  const row = (annex: Annex) => {
    const { externalApp: other, formSchema, fileName = '', fileSize } = annex
    // Records are started from here if the document is in force, the form is not kept in another
    // app and the user may write. The annexes of a draft therefore show their files but no
    // buttons. Filling in a sheet needs a stored xlsx file besides.
    const canFill = doc.status === 'active' && !other && me.writes
    return html`<tr>
      <td><b>${annex.code}</b></td>
      <td class="k-wrap">
        ${annex.name}
        ${other ? html`<br />↗ nhập ở <a href=${safeUrl(other.url)} target="_blank" rel="noopener">${other.app} · ${other.label}</a>` : nothing}
      </td>
      <td>
        ${ATTACHMENT_TYPES[annex.type ?? 'form'] ?? annex.type}${formSchema?.length ? ' · 📐 điền trực tuyến' : ''}
      </td>
      <td>${fileButton(`📎 ${fileName} ${formatFileSize(fileSize)}`, annex.fileUrl, annex.filePath, fileName)}</td>
      <td>
        ${
          canFill
            ? button('+ Lập hồ sơ', () => openRecordModalForAttachment(doc.id, annex.id), { look: 'btn btn-link' })
            : nothing
        }
        ${
          canFill && annex.fileUrl && annex.fileType === 'xlsx'
            ? html`<button type="button" class="btn btn-link" @click=${() => fillIn(doc, annex)}>✏️ Điền Excel</button>`
            : nothing
        }
      </td>
    </tr>`
  }
  return html`<section id="detailAttachments" class="mb-4">
    <div class="k-bar align-items-center mb-2">
      <h3 class="h6 mb-0">Phụ lục (${annexes.length})</h3>
      ${edit}
    </div>
    ${annexes.length ? table(['Mã', 'Tên', 'Loại', 'File', ''], annexes.map(row)) : empty('Tài liệu không có phụ lục')}
  </section>`
}

/**
 * Explains an empty list of records. Having no annexes is tested first, because here is 0 in that
 * case too and the text about other apps would be shown. With 3 annexes, 1 of them kept elsewhere,
 * here is 2 and the warning names both numbers.
 */
function whyNone(doc: IsoDocument) {
  const annexes = getDocAttachments(doc)
  const other = annexes.filter(({ externalApp }) => externalApp).length
  const here = annexes.length - other
  if (!annexes.length) return 'Tài liệu này không có phụ lục/biểu mẫu nào nên thường không sinh hồ sơ.'
  if (!here) return `Cả ${annexes.length} biểu mẫu đều nhập ở app khác (↗) — hồ sơ nằm ở app đó, không phải thiếu.`
  return html`<span class="text-warning-emphasis"
    >Có ${here} biểu mẫu lập ngay trong app này nhưng chưa có hồ sơ nào được
    nhập.${other ? ` (${other} biểu mẫu khác nhập ở app khác ↗.)` : ''}</span
  >`
}

export function recordFrame(doc: IsoDocument) {
  // A record without a readable creation time counts as the newest and goes to the top. Two of
  // them give NaN when subtracted, which sort takes as equal.
  const time = ({ createdAt }: IsoRecord) => instantOf(createdAt)?.getTime() ?? Infinity
  // filter makes a new array, so sorting leaves the shared allRecords in its order.
  const records = allRecords.filter(({ documentId }) => documentId === doc.id).sort((a, b) => time(b) - time(a))
  // Online records open in their own view, the others through their file. A file counts as
  // confidential unless its flag is exactly false, so a missing flag keeps it confidential.
  const row = (record: IsoRecord) =>
    html`<tr>
      <td><b>${record.recordCode}</b></td>
      <td class="k-wrap">${record.title}</td>
      <td>${record.type}</td>
      <td>
        ${record.mode === 'online' ? html`<span class="badge text-bg-success">📐</span>` : html`<span class="badge text-bg-secondary">📎</span>`}
      </td>
      <td>${getPersonName(record.filledBy)}</td>
      <td>${showDay(record.createdAt)}</td>
      <td>
        ${
          record.mode === 'online'
            ? html`<button
                type="button"
                class="btn btn-link"
                aria-label="Xem hồ sơ"
                @click=${() => viewOnlineRecord(record.id)}
              >
                📋
              </button>`
            : fileButton(
                `📎 ${record.fileName || 'file'}`,
                record.fileUrl,
                record.filePath,
                record.fileName ?? 'file',
                record.isConfidential !== false,
              )
        }
      </td>
    </tr>`
  // The explanation from whyNone waits until the records are loaded. Before that an empty list
  // proves nothing, and the skeleton stands in its place.
  return html`<section id="detailRecords">
    <div class="k-bar align-items-center mb-2">
      <h3 class="h6 mb-0"><b>${records.length} hồ sơ</b></h3>
      ${
        isIsoAdmin()
          ? html`${button('+ Thêm hồ sơ', () => openRecordModal(doc.id), { look: 'btn btn-outline-secondary k-push' })}
            ${button('📐 Mẫu form', () => openTemplateManager())}`
          : nothing
      }
    </div>
    ${
      records.length
        ? table(['Mã', 'Tên', 'Loại', 'PT', 'Người tạo', 'Ngày', 'Xem'], records.map(row))
        : loaded.has('records')
          ? empty('Chưa có hồ sơ nào', whyNone(doc), '📚')
          : skeleton()
    }
  </section>`
}

// ---- distribution

export function readerFrame(doc: IsoDocument) {
  const version = doc.currentVersion || '0'
  // Confirmations count for the current version alone, so the list starts empty again after a
  // revision. The version of a confirmation is made a string first, or a stored 3 would not equal
  // '3'.
  const acks = allReadAcks.filter((ack) => ack.documentId === doc.id && String(ack.version) === version)
  const share = sharesOf(doc)
  // All three texts are built before one is picked, so the list of departments needs its fallback
  // in the other modes too. A missing mode counts as 'none'.
  const to = {
    all: 'Toàn công ty',
    departments: `Phòng ban: ${(doc.distributionDepts ?? []).map(getDeptName).join(', ') || '—'}`,
    none: 'Không yêu cầu xác nhận đọc',
  }[doc.distributionMode ?? 'none']
  // With 20 readers and 5 of them missing, the line reads 15/20. When nobody has confirmed, a
  // document with a share says so for everybody, and one without a share speaks to the user alone,
  // if it is unread.
  return html`<section id="detailReaders" class="mb-4">
    <h3 class="h6">Phân phối: ${to}</h3>
    ${
      share
        ? html`<p>
              <b>${share.percent}% đã đọc</b> lần soát xét ${version}
              (${share.count - share.missing.length}/${share.count} người)
            </p>
            ${
              share.missing.length
                ? html`<details class="mb-2">
                    <summary>Chưa đọc: ${share.missing.length} người</summary>
                    ${share.missing.map(personLabel).join(', ')}
                  </details>`
                : nothing
            }`
        : nothing
    }
    ${
      acks.length
        ? table(
            ['Người đọc', 'Phòng ban', 'Thời điểm'],
            acks.map(
              (ack) =>
                html`<tr>
                  <td>${ack.userName || getPersonName(ack.userId)}</td>
                  <td>${getDeptName(ack.department)}</td>
                  <td>${showDayTime(ack.readAt)}</td>
                </tr>`,
            ),
          )
        : share || isUnread(doc)
          ? html`<p class="text-secondary">
              ${share ? 'Chưa ai xác nhận đã đọc lần soát xét này.' : 'Bạn chưa xác nhận đọc lần soát xét này.'}
            </p>`
          : nothing
    }
  </section>`
}

/**
 * The address of the current page without its other parameters and its hash. The id is encoded, so
 * that a character such as & cannot end the parameter early.
 */
const linkOf = (id: string) => `${location.origin}${location.pathname}?docId=${encodeURIComponent(id)}`
/**
 * The QR code of one document at a time, shared by makeCode, qrFrame and printCode. An empty image
 * means that there is nothing to show or print yet.
 */
let code: { id: string; image: string } | undefined
async function makeCode(id: string) {
  // Set before the first await. redraw may call qrFrame again in the meantime, and the matching id
  // keeps it from starting a second code.
  code = { id, image: '' }
  const { toDataURL } = await import('qrcode')
  const image = await toDataURL(linkOf(id), { width: 256, margin: 2 })
  // The user may have gone on to another document during the await. An image that comes late must
  // not be stored under the other id.
  if (code.id === id) code.image = image
  redraw()
}

/**
 * Needs a finished code: the button that calls it stays disabled until there is an image. The page
 * is a plain string and not a lit-html template, so the title, code and link have to be escaped by
 * hand.
 */
function printCode(doc: IsoDocument) {
  const words = [`Lần SX ${doc.currentVersion || 0}`, doc.title, linkOf(doc.id)]
  printInFrame(
    'printQR',
    `<body style="font-family:sans-serif;text-align:center"><h1>${escapeHtml(doc.docCode)}</h1><img src="${code!.image}" alt=""><p>${words.map(escapeHtml).join('<br>')}</p></body>`,
  )
}

export function qrFrame(doc: IsoDocument) {
  // makeCode runs up to its first await at once, so code already belongs to this document on the
  // next line, with an empty image. The redraw at its end brings the picture.
  if (code?.id !== doc.id) makeCode(doc.id).catch(console.error)
  const image = code?.id === doc.id ? code.image : ''
  return html`<section id="detailQR" class="text-center">
    <h3 class="h5">${doc.docCode}</h3>
    <p>${doc.title} · Lần SX ${doc.currentVersion || 0}</p>
    <div id="qrCanvas" style="min-height:256px">
      ${image ? html`<img src=${image} width="256" height="256" alt="Mã QR của ${doc.docCode}" />` : nothing}
    </div>
    <p class="small text-break">${linkOf(doc.id)}</p>
    ${button('⤓ Tải QR (PNG)', async () => saveFile(`qr-${doc.id}.png`, await (await fetch(image)).blob()), {
      disabled: !image,
    })}
    ${button('🖨️ In', () => printCode(doc), { disabled: !image })}
    <p class="text-secondary mt-2">In QR lên bản giấy → user scan QR → mở thẳng tài liệu này trên hệ thống ISO.</p>
  </section>`
}

// ---- history

export function versionFrame(doc: IsoDocument, actions: unknown) {
  // The latest end of validity comes first. The dates are compared as strings, and a version
  // without an end counts as '' and goes last.
  const versions = allVersions
    .filter(({ parentDocId }) => parentDocId === doc.id)
    .sort((a, b) => ((a.effectiveTo ?? '') < (b.effectiveTo ?? '') ? 1 : -1))
  // The PDF of an earlier version is offered through downloadVersionStamped and not through the
  // viewer, so it leaves with the stamp. Backups from before a signature are listed too, with a
  // mark in front of their note.
  const row = (version: IsoVersion) =>
    html`<tr>
      <td>Lần ${version.version}</td>
      <td>${showDay(version.effectiveFrom)} → ${showDay(version.effectiveTo)}</td>
      <td class="k-wrap">${version.isSignatureBackup ? '🔏 Bản trước khi ký. ' : ''}${version.changeNote}</td>
      <td>
        ${version.pdfUrl ? button('📄 PDF', () => downloadVersionStamped(version), { look: 'btn btn-link' }) : '—'}
        ${version.softUrl ? fileButton('📝 Word/Excel', version.softUrl, version.softPath, version.softFileName ?? 'file') : nothing}
      </td>
    </tr>`
  // That there are no earlier versions is said only if isKnown confirms the list. Otherwise the
  // space stays empty below whatever unknownVersions shows.
  return html`<section id="detailVersions" class="mb-4">
    <div class="k-bar align-items-center mb-2">
      <h3 class="h6 mb-0">Các lần soát xét trước (${versions.length})</h3>
      ${actions}
    </div>
    ${unknownVersions()}
    ${versions.length ? table(['Lần SX', 'Hiệu lực', 'Thay đổi', 'File'], versions.map(row)) : isKnown('versions') ? html`<p class="text-secondary">Chưa có lần soát xét nào trước bản này.</p>` : nothing}
  </section>`
}

/** The document with its revisions: who reviewed and approved one of them is part of its history. */
const familyOf = (doc: IsoDocument) => [doc, ...allDocs.filter(({ revisionOfDocId }) => revisionOfDocId === doc.id)]
/** Changes whenever the history has more to tell. */
const stampOf = (doc: IsoDocument) =>
  [
    ...familyOf(doc).map(({ updatedAt }) => String(instantOf(updatedAt))),
    allVersions.filter(({ parentDocId }) => parentDocId === doc.id).length,
  ].join()

/** As many values as one query takes. */
const MOST_IDS = 30
/**
 * Cuts the ids into parts that one query can take and asks for all parts at once: 65 ids make
 * three queries of 30, 30 and 5. If one query fails, the whole reading fails. The answers are
 * joined part by part, so the caller has to sort them by time.
 */
async function stepsOf(ids: readonly string[]) {
  const parts = Array.from({ length: Math.ceil(ids.length / MOST_IDS) }, (_, at) =>
    ids.slice(at * MOST_IDS, (at + 1) * MOST_IDS),
  )
  const answers = await Promise.all(
    parts.map((some) => getDocsFromServer(query(collection(db, ISO_STEPS), where('documentId', 'in', some)))),
  )
  return answers.flatMap(({ docs }) => docs.map((one) => one.data() as IsoStep))
}

/**
 * The last history that was asked for. Its at holds the stamp from when the reading began. No rows
 * and no failure means that it is still under way.
 */
let steps: { id: string; at: string; rows?: IsoStep[]; failed?: boolean } | undefined
async function readSteps(doc: IsoDocument) {
  // Rows of the same document are kept while it is read again, so the table does not give way to a
  // skeleton. Another document starts without rows.
  const reading: NonNullable<typeof steps> = {
    id: doc.id,
    at: stampOf(doc),
    rows: steps?.id === doc.id ? steps.rows : undefined,
  }
  // Stored before the first await, so that historyFrame finds a matching entry on each redraw and
  // does not start the same reading again.
  steps = reading
  try {
    // The answer goes into this call's own object and not into steps. If another document has been
    // opened meanwhile, a late answer cannot replace its history.
    const found = await stepsOf(familyOf(doc).map(({ id }) => id))
    // A step without a readable time counts as 0 and sinks to the end, the opposite of
    // recordFrame.
    const time = ({ timestamp }: IsoStep) => instantOf(timestamp)?.getTime() ?? 0
    reading.rows = found.sort((a, b) => time(b) - time(a))
  } catch (error) {
    console.error('[history]', error)
    reading.failed = true
  }
  // Draws after success and failure alike. The entry still matches by id and stamp, so this does
  // not set off another reading.
  redraw()
}

export function historyFrame(doc: IsoDocument) {
  // Reads when another document is shown or the stamp has changed, as after a new version or an
  // update to a revision. After a failure with the same stamp it waits for the retry button.
  if (steps?.id !== doc.id || steps.at !== stampOf(doc)) void readSteps(doc)
  // steps is set by now even on the first call, because readSteps assigns it before it first
  // waits.
  const { rows, failed } = steps!
  // Steps taken on a revision carry its number, so a revision in version 3 adds (lần soát xét 3).
  // Those of the document itself carry nothing.
  const revision = ({ documentId }: IsoStep) =>
    documentId === doc.id ? '' : ` (lần soát xét ${docOf(documentId)?.currentVersion ?? ''})`
  const row = (step: IsoStep) =>
    html`<tr>
      <td>${showDayTime(step.timestamp)}</td>
      <td>${STEP_LABELS[step.step] ?? step.step}${revision(step)}</td>
      <td>${step.fromName || getPersonName(step.fromUid)}${step.toUid ? ` → ${getPersonName(step.toUid)}` : ''}</td>
      <td>${step.fromDept}</td>
      <td class="k-wrap">${step.comment}</td>
    </tr>`
  // The failure is tested first, since rows from an earlier reading may still be there.
  return html`<section id="detailAudit">
    <h3 class="h6">Nhật ký</h3>
    ${
      failed
        ? failure('Không tải được nhật ký.', 'Kiểm tra mạng rồi thử lại.', () => void readSteps(doc))
        : !rows
          ? skeleton()
          : table(['Thời điểm', 'Sự kiện', 'Người', 'Phòng ban', 'Ý kiến'], rows.map(row))
    }
  </section>`
}
