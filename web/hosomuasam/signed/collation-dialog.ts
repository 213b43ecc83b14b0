// The dialog that sets a signed copy against its package: what differs, what to take over, what was taken over.
import { html, nothing } from 'lit-html'
import { busyButton, type Dialog, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { type Difference, doiChieuDaKy } from '#hosomuasam/core/collation'
import { apCauChu, apMucDaKy, ghiApDung, hoanTacDaKy, oAoCuaGoi } from '#hosomuasam/core/corrections'
import { ddmm } from '#hosomuasam/core/dates'
import { type PackageDocument, vanBanCuaGoi } from '#hosomuasam/core/document-sets'
import { dauVanBan } from '#hosomuasam/core/fingerprint'
import { dinhDangSo } from '#hosomuasam/core/numbers'
import { banKyCua, docDuKy, isProposed, khopLoaiVb, trangThaiBanKy } from '#hosomuasam/core/signed-status'
import { oChuCuaGoi, xepSuaDoi } from '#hosomuasam/core/wording'
import { toast } from '#hosomuasam/messages'
import { chiXem, henLuu, S } from '#hosomuasam/page'
import type { Goi, SignedCopy, SignedReading, WordingPair } from '#records/procurement'
import { chip } from './cell'
import { xacNhanDuyet } from './eoffice'
import { chuApp, dangDoc, phanTichDaKy } from './read'

interface Collation {
  goi: Goi
  vb: PackageDocument
  copy: SignedCopy
  reading: SignedReading
  differences: Difference[]
}

function collate(khuon: string): Collation | null {
  const goi = S.goi
  const vb = goi && vanBanCuaGoi(goi).find((one) => one.khuon === khuon)
  const copy = vb && banKyCua(goi, khuon)
  if (!copy) return null
  const reading = docDuKy(copy.ai ?? {})
  const differences = copy.ai && khopLoaiVb(vb, reading) ? doiChieuDaKy(goi, vb, reading) : []
  return { goi, vb, copy, reading, differences }
}

const applicable = ({ differences }: Collation) => differences.filter(({ muc }) => muc === 'khac')
const keyOf = ({ path, gt, nhan }: Difference) => JSON.stringify([path, gt, nhan])
const keyOfPair = ({ cu, moi }: WordingPair) => JSON.stringify([cu, moi])

/** Unticked by the person, or ticked where nothing is proposed. */
class Ticks {
  private readonly turned = new Map<string, boolean>()
  has = (key: string, usual: boolean) => this.turned.get(key) ?? usual
  box(key: string, usual: boolean, label: string) {
    return html`<input
      type="checkbox"
      class="form-check-input"
      aria-label=${label}
      .checked=${this.has(key, usual)}
      @change=${({ target }: Event) => this.turned.set(key, (target as HTMLInputElement).checked)}
    />`
  }
}
const isClear = ({ ly }: WordingPair) => !ly

export function moDoiChieu(khuon: string) {
  const start = collate(khuon)
  if (!start) return
  const ticks = new Ticks()
  openDialog({
    title: `Đối chiếu bản ký — ${start.vb.ten}`,
    size: 'xl',
    guard: false,
    body: (dialog) => {
      const now = collate(khuon)
      return now ? veDoiChieu(now, ticks, dialog) : html`<p>Văn bản này không còn bản ký.</p>`
    },
    buttons: () => {
      const now = collate(khuon)
      if (!now || chiXem()) return nothing
      const path = now.copy.tep[0]?.path
      const pairs = now.reading.sua_doi_xem ?? []
      return html`<button
          type="button"
          class="btn btn-outline-secondary"
          ?disabled=${dangDoc(path)}
          aria-busy=${dangDoc(path)}
          @click=${() => phanTichDaKy(khuon)}
        >
          ${dangDoc(path) ? '⏳ AI đang đọc…' : '🔄 Cho AI đọc lại'}
        </button>
        ${
          pairs.length
            ? busyButton(
                'Sửa câu chữ đã tích',
                () =>
                  apCauChuTay(
                    khuon,
                    pairs.filter((pair) => ticks.has(keyOfPair(pair), isClear(pair))),
                  ),
                { look: 'btn btn-outline-secondary', busy: 'Đang sửa…' },
              )
            : nothing
        }
        ${
          applicable(now).length
            ? html`<button
                type="button"
                class="btn btn-primary"
                @click=${() =>
                  apDungDaKy(
                    khuon,
                    applicable(now).filter((one) => ticks.has(keyOf(one), isProposed(now.goi, now.vb, one))),
                  )}
              >
                Áp dụng mục đã tích
              </button>`
            : nothing
        }`
    },
  })
}

// ---- what it shows

function veDoiChieu(now: Collation, ticks: Ticks, dialog: Dialog) {
  const { goi, vb, copy, reading, differences } = now
  const { ma, ghi_chu } = trangThaiBanKy(goi, vb)
  const notes = differences.filter(({ muc }) => muc === 'luuy')
  return html`<p class="d-flex flex-wrap align-items-center gap-2">
      ${chip(goi, vb, copy.tep[0]?.path)} ${ghi_chu}
      ${
        vb.ngay === 'dn' && ma === 'thieu_ky' && !chiXem()
          ? html`<button
              type="button"
              class="btn btn-outline-secondary btn-sm"
              @click=${() => {
                dialog.close()
                xacNhanDuyet(vb.khuon)
              }}
            >
              Lãnh đạo đã duyệt trên eOffice…
            </button>`
          : nothing
      }
    </p>
    ${copy.ai ? facts(reading) : html`<p>Bản ký chưa được AI đọc — bấm “🔄 Cho AI đọc lại”.</p>`}
    ${applicable(now).length ? veKhac(now, ticks) : nothing}
    ${
      notes.length
        ? html`<h3 class="h6 mt-3">Cần xem</h3>
            <ul class="mb-0">
              ${notes.map(
                ({ nhan: what, app, ky }) => html`<li>${what}${ky ? `: ${ky}` : ''}${app ? ` (app: ${app})` : ''}</li>`,
              )}
            </ul>`
        : nothing
    }
    ${reading.sua_doi_xem?.length ? veCauChu(reading.sua_doi_xem, ticks) : nothing} ${veDaSua(vb.khuon, copy)}`
}

function facts({ loai, so, ngay, nguoi_ky, tong_tien, ghi_chu, o_ky_trong }: SignedReading) {
  const rows: [string, unknown][] = [
    ['Văn bản', [loai, so && `số ${so}`, ngay && `ngày ${ddmm(ngay)}`].filter(Boolean).join(', ')],
    ['Người ký', nguoi_ky.map(({ chuc_danh, ten }) => [chuc_danh, ten].filter(Boolean).join(' ')).join('; ')],
    ['Chỗ ký để trống', o_ky_trong.join('; ')],
    ['Tổng tiền', tong_tien ? `${dinhDangSo(tong_tien)} đ` : ''],
    ['AI ghi chú', ghi_chu],
  ]
  return html`<dl class="k-facts">
    ${rows.map(([label, value]) =>
      value
        ? html`<dt>${label}</dt>
            <dd>${value}</dd>`
        : nothing,
    )}
  </dl>`
}

const veKhac = (now: Collation, ticks: Ticks) =>
  html`<h3 class="h6 mt-3">Khác với dữ liệu gói — tích mục muốn sửa theo bản ký</h3>
    <table class="table k-table k-stack mb-0">
      <thead>
        <tr>
          ${chiXem() ? nothing : html`<th></th>`}
          <th>Mục</th>
          <th>App đang ghi</th>
          <th>Bản ký ghi</th>
        </tr>
      </thead>
      <tbody>
        ${applicable(now).map(
          (one) =>
            html`<tr>
              ${chiXem() ? nothing : html`<td>${ticks.box(keyOf(one), isProposed(now.goi, now.vb, one), one.nhan)}</td>`}
              <td class="k-wrap"><span class="text-secondary">${one.nhom} · </span>${one.nhan}</td>
              <td class="k-wrap" data-label="App">${one.app}</td>
              <td class="k-wrap" data-label="Bản ký"><b>${one.ky}</b></td>
            </tr>`,
        )}
      </tbody>
    </table>`

const veCauChu = (pairs: WordingPair[], ticks: Ticks) =>
  html`<h3 class="h6 mt-3">Câu chữ khác văn bản app xuất — tích chỗ muốn in theo bản ký từ nay</h3>
    <table class="table k-table k-stack mb-0">
      <thead>
        <tr>
          ${chiXem() ? nothing : html`<th></th>`}
          <th>App in</th>
          <th>Bản ký</th>
        </tr>
      </thead>
      <tbody>
        ${pairs.map(
          (pair) =>
            html`<tr>
              ${chiXem() ? nothing : html`<td>${ticks.box(keyOfPair(pair), isClear(pair), pair.cu)}</td>`}
              <td class="k-wrap" data-label="App">${pair.cu}</td>
              <td class="k-wrap" data-label="Bản ký">
                <b>${pair.moi || '(bỏ)'}</b>
                ${pair.ly ? html`<span class="d-block text-secondary">${pair.ly}</span>` : nothing}
              </td>
            </tr>`,
        )}
      </tbody>
    </table>`

function veDaSua(khuon: string, { ap_dung }: SignedCopy) {
  if (!ap_dung?.ds.length) return nothing
  return html`<h3 class="h6 mt-3 d-flex flex-wrap align-items-center gap-2">
      Đã sửa theo bản ký
      ${
        ap_dung.hoan_tac
          ? html`<span class="k-st">đã hoàn tác</span>`
          : chiXem()
            ? nothing
            : html`<button type="button" class="btn btn-outline-secondary btn-sm" @click=${() => hoanTac(khuon)}>
                ↩ Hoàn tác
              </button>`
      }
    </h3>
    <ul class=${ap_dung.hoan_tac ? 'mb-0 text-secondary' : 'mb-0'}>
      ${ap_dung.ds.map(({ nhan, app, ky }) => html`<li>${nhan}: ${app} → ${ky}</li>`)}
    </ul>`
}

// ---- what it does

const hasDifferences = (goi: Goi, vb: PackageDocument, { ai }: SignedCopy) =>
  doiChieuDaKy(goi, vb, docDuKy(ai!)).some(({ muc }) => muc === 'khac')

/** Other documents whose copies were read. */
const othersRead = (goi: Goi, khuon: string) =>
  vanBanCuaGoi(goi).flatMap((vb) => {
    const copy = vb.khuon === khuon ? null : banKyCua(goi, vb.khuon)
    return copy?.ai ? [{ vb, copy }] : []
  })

export function apDungDaKy(khuon: string, ticked: Difference[]) {
  const goi = S.goi
  const copy = goi && banKyCua(goi, khuon)
  if (!copy || chiXem()) return
  if (!ticked.length) return toast('Chưa tích mục nào', 'loi')
  const agreed = othersRead(goi, khuon).filter((one) => !hasDifferences(goi, one.vb, one.copy))
  const done = apMucDaKy(goi, ticked)
  ghiApDung(copy, done)
  henLuu()
  const set = vanBanCuaGoi(goi)
  const stale = set.filter(
    (vb) =>
      vb.khuon !== khuon &&
      !banKyCua(goi, vb.khuon) &&
      goi.da_tai?.[vb.khuon] &&
      goi.da_tai[vb.khuon]!.h !== dauVanBan(goi, vb, set),
  )
  redraw()
  toast(
    `Đã sửa ${ticked.length} mục theo bản ký.` +
      (stale.length
        ? ` Văn bản cần tải lại: ${stale.map(({ ma }) => ma).join(', ')}.`
        : ' Văn bản tiếp theo tải ra sẽ theo bản ký.'),
  )
  const against = agreed.filter((one) => hasDifferences(goi, one.vb, one.copy)).map(({ vb }) => `${vb.ma} ${vb.ten}`)
  if (against.length)
    toast(`⚠ Bản ký ${against.join('; ')} nay KHÁC dữ liệu gói — hai bản đã ký ghi khác nhau, xem 🔍 từng bản.`, 'loi')
}

export async function apCauChuTay(khuon: string, ticked: WordingPair[]) {
  const id = S.goiId
  if (!S.goi || chiXem()) return
  if (!ticked.length) return toast('Chưa tích mục nào', 'loi')
  const words = await chuApp(khuon)
  const goi = S.goiId === id ? S.goi : null
  const copy = goi && banKyCua(goi, khuon)
  if (!goi || !copy?.ai) return
  const text = words(goi)
  const changes = xepSuaDoi(ticked, { chuTruoc: text, chuSau: text, oChu: oChuCuaGoi(goi, oAoCuaGoi(goi)) })
    .map((change) => (change.cach === 'xem' ? { ...change, cach: 'khuon' as const } : change)) // the person has looked
    .filter(({ cach }) => cach === 'o' || cach === 'khuon')
  if (!changes.length) return toast('Đoạn cũ không còn trong văn bản app xuất — sửa tay ở các thẻ', 'loi')
  ghiApDung(copy, apCauChu(goi, changes, khuon))
  const done = new Set(changes.map(keyOfPair))
  copy.ai.sua_doi_xem = (copy.ai.sua_doi_xem ?? []).filter((pair) => !done.has(keyOfPair(pair)))
  henLuu()
  redraw()
  toast(`Đã sửa ${changes.length} chỗ câu chữ theo bản ký — văn bản xuất sau in theo bản ký`)
}

function hoanTac(khuon: string) {
  const goi = S.goi
  const copy = goi && banKyCua(goi, khuon)
  if (!goi || !copy?.ap_dung || copy.ap_dung.hoan_tac || chiXem()) return
  const kept = hoanTacDaKy(goi, copy)
  henLuu()
  redraw()
  if (kept.length)
    toast(`Đã hoàn tác; giữ nguyên mục đã sửa lại sau đó: ${kept.map(({ nhan }) => nhan).join('; ')}`, 'vang')
  else toast('Đã trả lại dữ liệu trước khi sửa theo bản ký')
}
