// Documents of the group's e-office: those that belong to the open package, and their signed files as signed copies.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { EOFFICE_NAMES } from '#hosomuasam/constants'
import { type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { boDau, doGiongTen } from '#hosomuasam/core/names'
import { signedCopyOf } from '#hosomuasam/core/signed-status'
import { henLuu, page } from '#hosomuasam/page'
import type { EOfficeDocument } from '#records/procurement'
import { thisMoment } from '#utils/dates'
import { fetchFunction } from '#utils/server/functions'
import { safeUrl } from '#utils/html'
import { taiBanKy } from './files'

const EOFFICE_TIM_URL = 'eofficeTim'
const EOFFICE_TEP_URL = 'eofficeTep'

interface Found {
  ok?: boolean
  ds?: EOfficeDocument[]
  loi?: string
}
const post = (name: string, body: object) => fetchFunction(name, { method: 'POST', body: JSON.stringify(body) })

/** Null: it cannot be reached, which the answer's own words have told. */
async function tim(text: string): Promise<EOfficeDocument[] | null> {
  const response = await post(EOFFICE_TIM_URL, { tim: text.trim().slice(0, 120) })
  const answer = (await response.json().catch(() => ({}))) as Found
  if (response.status === 503) {
    showToast(answer.loi || 'eOffice chưa trả lời', 'warning')
    return null
  }
  if (!answer.ok) throw new Error(answer.loi || `HTTP ${response.status}`)
  return answer.ds ?? []
}

const daKyXong = (status: string) => {
  const text = boDau(status)
  return /\b(da (ky|phat hanh|ban hanh|duyet)|hoan thanh|ket thuc)\b/.test(text) && !/\b(chua|cho)\b/.test(text)
}

/** "05/10/2026 14:30" */
const dayOf = ({ ngay }: EOfficeDocument) => (ngay ?? '').slice(0, 10)
const dayKey = (one: EOfficeDocument) => dayOf(one).split('/').reverse().join('-')

/** Those that are signed first, the newest of them in front. */
function khopVanBan({ dayCode }: PackageDocument, packageName: string, all: EOfficeDocument[]) {
  const kind = EOFFICE_NAMES[dayCode ?? '']
  return all
    .filter(({ trich_yeu }) => kind?.test(boDau(trich_yeu)) && doGiongTen(packageName, trich_yeu) >= 0.7)
    .sort(
      (a, b) => Number(daKyXong(b.trang_thai)) - Number(daKyXong(a.trang_thai)) || dayKey(b).localeCompare(dayKey(a)),
    )
}

// ---- suggestions beside the documents

let suggested = { packageId: '', letters: [] as EOfficeDocument[] }

/** Once for each package that is opened, also when it fails. */
export async function napGoiYEo() {
  const [id, name] = [page.packageId, page.package?.ten_goi.trim() ?? '']
  if (!page.package || name.length < 3 || suggested.packageId === id) return
  suggested = { packageId: id, letters: [] }
  try {
    const letters = await tim(name)
    if (page.packageId !== id || !letters) return
    suggested = { packageId: id, letters }
    redraw()
  } catch (error) {
    console.warn('Gợi ý eOffice:', reasonOf(error))
  }
}

const lienKet = ({ link }: EOfficeDocument) =>
  link
    ? html` ·
        <a href=${safeUrl(link)} class="d-inline-block py-2 py-md-0" target="_blank" rel="noopener noreferrer">mở</a>`
    : nothing

export function htmlGoiYEo(template: string) {
  const pack = page.package
  const paper = pack && vanBanCuaGoi(pack).find((one) => one.template === template)
  if (!paper) return nothing
  const copy = signedCopyOf(pack, template)
  if (copy && !copy.eoffice) return nothing
  if (copy?.eoffice)
    return html`<div class="text-secondary">
      eOffice: lấy từ “${copy.eoffice.trich_yeu.slice(0, 50)}”${lienKet(copy.eoffice)}
    </div>`
  const [first, ...others] =
    suggested.packageId === page.packageId ? khopVanBan(paper, pack.ten_goi, suggested.letters) : []
  if (!first) return nothing
  const signed = daKyXong(first.trang_thai)
  return html`<div class="text-secondary">
    ${signed ? '✓' : '⏳'} eOffice: ${first.trang_thai} ·
    ${dayOf(first)}${lienKet(first)}${others.length ? ` · +${others.length} văn bản khác` : ''}
    ${
      signed && me.writes
        ? html`<button
            type="button"
            class="btn btn-link btn-sm px-0 py-md-0"
            data-ky-eoffice=${template}
            data-tim=${first.trich_yeu.slice(0, 60)}
          >
            Lấy bản ký
          </button>`
        : nothing
    }
  </div>`
}

// ---- the dialog

interface Search {
  text: string
  state: 'searching' | 'found' | 'failed'
  problem: string
  found: EOfficeDocument[]
  first?: Choice['first']
}

async function search(state: Search) {
  Object.assign(state, { state: 'searching', problem: '' })
  redraw()
  const { text } = state
  try {
    const found = await tim(text)
    if (text !== state.text) return // somebody has typed on
    const { first } = state
    if (first) found?.sort((a, b) => Number(first(b)) - Number(first(a)))
    Object.assign(state, found ? { state: 'found', found } : { state: 'failed', problem: 'Chưa tới được eOffice.' })
  } catch (error) {
    console.error(error)
    Object.assign(state, { state: 'failed', problem: reasonOf(error) })
  }
  redraw()
}

/** What a signed document of the list is taken for; `first`: which of them stand in front. */
interface Choice {
  label: string
  first?: (one: EOfficeDocument) => boolean
  run: (one: EOfficeDocument, dialog: Dialog) => unknown
}

function openSearch(title: string, text: string, choose: Choice, buttons?: (dialog: Dialog) => unknown) {
  const state: Search = { text, state: 'searching', problem: '', found: [], first: choose.first }
  openDialog({
    title,
    size: 'lg',
    guard: false,
    buttons,
    body: (dialog) =>
      html`<div class="input-group mb-3">
          <input
            class="form-control"
            type="search"
            aria-label="Tìm theo trích yếu"
            placeholder="Trích yếu văn bản trên eOffice"
            .value=${state.text}
            @input=${(event: Event) => (state.text = (event.target as HTMLInputElement).value)}
            @keydown=${(event: KeyboardEvent) => {
              if (event.key !== 'Enter') return
              event.preventDefault()
              void search(state)
            }}
          />
          <button type="button" class="btn btn-primary" @click=${() => search(state)}>🔎 Tìm</button>
        </div>
        <div aria-live="polite">${results(state, (one) => choose.run(one, dialog), choose.label)}</div>`,
  })
  void search(state)
}

function results({ state, found, problem }: Search, take: (one: EOfficeDocument) => unknown, label: string) {
  if (state === 'searching')
    return html`<p><span class="spinner-border spinner-border-sm" aria-hidden="true"></span> Đang tìm trên eOffice…</p>`
  if (state === 'failed')
    return html`<p class="text-danger" role="alert">Không tìm được: ${problem} Bấm 🔎 Tìm để thử lại.</p>`
  if (!found.length) return html`<p>Không có văn bản nào khớp — thử vài từ của trích yếu.</p>`
  return html`<ul class="list-group">
    ${found.map((one) => {
      const signed = daKyXong(one.trang_thai)
      return html`<li class="list-group-item d-flex flex-wrap align-items-center gap-2">
        <span class="flex-fill" style="flex-basis:16rem">
          <b class="d-block">${one.trich_yeu}</b>
          <span class=${signed ? 'k-st ok' : 'k-st warn'}>${one.trang_thai}</span> ${dayOf(one)}${lienKet(one)}
        </span>
        ${
          signed
            ? busyButton(label, () => take(one), { look: 'btn btn-outline-secondary btn-sm', busy: 'Đang lấy…' })
            : nothing
        }
      </li>`
    })}
  </ul>`
}

export function openEoffice(template: string, text = '') {
  const pack = page.package
  const paper = pack && vanBanCuaGoi(pack).find((one) => one.template === template)
  if (!paper || !me.writes) return
  openSearch(`Lấy bản ký từ eOffice — ${paper.name}`, text || pack.ten_goi, {
    label: 'Lấy bản ký',
    first: (one) => khopVanBan(paper, pack.ten_goi, [one]).length > 0,
    async run(one, dialog) {
      try {
        const file = await fileOf(one)
        if (await taiBanKy(template, [file], one)) dialog.close()
      } catch (error) {
        console.error(error)
        showToast(`Không lấy được file từ eOffice: ${reasonOf(error)}`, 'error')
      }
    },
  })
}

async function fileOf({ id, trich_yeu }: EOfficeDocument) {
  const response = await post(EOFFICE_TEP_URL, { id })
  if (!response.ok) {
    const answer = (await response.json().catch(() => ({}))) as { loi?: string; error?: string }
    throw new Error(answer.loi || answer.error || `HTTP ${response.status}`)
  }
  const content = await response.blob()
  const extension = content.type.startsWith('image/') ? content.type.slice(6) : 'pdf'
  return new File([content], `${trich_yeu.replace(/[\\/:*?"<>|]/g, '-').slice(0, 80)}.${extension}`, {
    type: content.type,
  })
}

/** The leadership approved the request letter there instead of signing the copy. */
export function confirmApproval(template: string) {
  const pack = page.package
  if (!pack || !signedCopyOf(pack, template) || !me.writes) return
  const id = page.packageId
  const confirm = (dialog: Dialog, one?: EOfficeDocument) => {
    const copy = page.packageId === id && page.package ? signedCopyOf(page.package, template) : null
    dialog.close()
    if (!copy) return
    const vb = one && { trich_yeu: one.trich_yeu, trang_thai: one.trang_thai, ngay: dayOf(one) }
    copy.duyet_eoffice = { ...(vb && { vb }), boi_ten: me.name, luc: thisMoment().toISOString() }
    henLuu()
    redraw()
    showToast('Đã ghi: lãnh đạo duyệt trên eOffice', 'info')
  }
  openSearch(
    'Lãnh đạo đã duyệt trên eOffice',
    pack.ten_goi,
    { label: 'Chọn làm căn cứ', run: (one, dialog) => confirm(dialog, one) },
    (dialog) => button('Xác nhận không kèm văn bản', () => confirm(dialog)),
  )
}
