// What stands beside each document: its signed copy with its state, and what is known of it on the e-office.
import { html, nothing } from 'lit-html'
import { dayFirst } from '#hosomuasam/core/dates'
import { type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { signedCopyOf } from '#hosomuasam/core/signed-status'
import { page } from '#hosomuasam/page'
import type { ProcurementPackage, SignedCopy } from '#records/procurement'
import { me } from '#utils/me'
import { htmlGoiYEo, napGoiYEo } from './eoffice'
import { isBeingRead, rereadProgress } from './read'
import { knownStatus } from './status'

const look = 'btn btn-outline-secondary btn-sm'

/**
 * stored may be true: the document was marked as present without any file. Such a mark is shown,
 * and a copy can still be added beside it.
 */
function oDaKyGoc(paper: PackageDocument, stored: SignedCopy | true | undefined) {
  const pack = page.package!
  const copy = signedCopyOf(pack, paper.template)
  // A real copy goes before the mark and brings its own buttons, so the upload and search buttons
  // show just while there is none.
  if (copy) return withCopy(pack, paper, copy)
  const marked = stored === true ? html`<span class="k-st ok">đã đánh dấu</span>` : nothing
  if (!me.writes) return marked
  // The buttons carry the template in a data attribute and have no handler of their own here;
  // renaming an attribute means changing whatever listens for it.
  return html`<button
      type="button"
      class=${look}
      data-ky-tai=${paper.template}
      title="Tải lên bản đã ký, đóng dấu (PDF / ảnh)"
    >
      📎 Bản ký
    </button>
    <button
      type="button"
      class=${look}
      data-ky-eoffice=${paper.template}
      title="Tìm văn bản đã ký trên eOffice và lấy tệp về làm bản ký"
    >
      🔎 eOffice
    </button>
    ${marked}`
}

/**
 * Opening and comparing are open to readers as well; removing needs the right to write. The chip
 * is given the path of the first file, by which a running reading is recognised.
 */
function withCopy(pack: ProcurementPackage, paper: PackageDocument, { tep, luc, boi }: SignedCopy) {
  return html`<button
      type="button"
      class=${look}
      data-ky-mo=${paper.template}
      title="Mở bản ký — tải lên ${dayFirst(luc)} bởi ${boi}"
    >
      📄 ${tep.length > 1 ? `${tep.length} file` : 'Bản ký'}
    </button>
    <button
      type="button"
      class=${look}
      data-ky-xem=${paper.template}
      title="Đối chiếu bản ký với dữ liệu gói"
      aria-label="Đối chiếu bản ký ${paper.name}"
    >
      🔍
    </button>
    ${
      me.writes
        ? html`<button
            type="button"
            class="btn btn-link btn-sm text-danger px-1"
            data-ky-go=${paper.template}
            title="Gỡ bản ký"
            aria-label="Gỡ bản ký ${paper.name}"
          >
            ✕
          </button>`
        : nothing
    }
    ${signedStatusChip(pack, paper, tep[0]?.path)}`
}

/** Its look brings the ✓. */
export function signedStatusChip(pack: ProcurementPackage, paper: PackageDocument, path?: string) {
  const { ma, nhan, ghi_chu, luuy } = knownStatus(pack, paper)
  // Comes before the status, because a status from the previous reading would be out of date while
  // a new one runs.
  if (isBeingRead(path)) return html`<span class="k-st info">⏳ AI đang đọc bản ký…</span>`
  // Any status but “hop_le” warns that the document does not count yet. Waiting for the AI has its
  // own words; the others show their label.
  if (ma !== 'hop_le')
    return html`<span class="k-st warn text-wrap" title="Chưa tính là đã có văn bản — bấm 🔍 để xem"
      >${ma === 'cho_doc' ? 'chờ AI đọc bản ký' : `⚠ ${nhan}`}</span
    >`
  // A note says why the copy is valid and goes before the number of things to look at, so a copy
  // with both shows the note.
  if (ghi_chu)
    return html`<span class="k-st ok text-wrap" title=${ghi_chu}
      >hợp lệ · ${ghi_chu.includes('eOffice') ? 'duyệt eOffice' : 'đã chỉnh theo bản ký sau'}</span
    >`
  return luuy
    ? html`<span class="k-st ok text-wrap" title="Đủ chữ ký, không lệch số liệu; còn mục cần xem (sửa tay…) — bấm 🔍"
        >hợp lệ · ${luuy} cần xem</span
      >`
    : html`<span class="k-st ok">đã ký hợp lệ</span>`
}

/**
 * Needs an open package, as does signedCopiesHead.
 */
export const signedCopyCell = (paper: PackageDocument) =>
  html`${oDaKyGoc(paper, page.package!.da_ky[paper.template])} ${htmlGoiYEo(paper.template)}`

/** Above the documents. Whoever comes here has given the package its name: then the e-office is asked for it. */
export function signedCopiesHead() {
  const pack = page.package!
  // Not awaited: the bar is drawn without waiting for the answer.
  void napGoiYEo()
  const some = vanBanCuaGoi(pack).some(({ template }) => signedCopyOf(pack, template))
  // The text is also the flag: while there is one, the button shows it and is disabled.
  const progress = rereadProgress()
  return html`<div class="k-bar mb-3">
    <button type="button" class="btn btn-outline-secondary" id="btnGhepDaKy">📚 Ghép bộ hồ sơ đã ký (PDF)</button>
    ${
      some && me.writes
        ? html`<button
            type="button"
            class="btn btn-outline-secondary"
            id="btnDocLaiBanKy"
            ?disabled=${!!progress}
            aria-busy=${!!progress}
          >
            ${progress || '🔄 Đọc lại mọi bản ký'}
          </button>`
        : nothing
    }
  </div>`
}
