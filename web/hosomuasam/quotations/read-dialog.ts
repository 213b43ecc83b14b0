// "🤖 Đọc báo giá": the AI reads quotation files, the page checks what it read, the person says where each price goes.
import { html, nothing } from 'lit-html'
import { choices as options } from '#components/choices'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { unlessTyped } from '#components/fields/unless-typed'
import { uploadZone } from '#components/fields/upload-zone'
import { COT_BG } from '#hosomuasam/constants'
import { LOI_DAN_AI } from '#hosomuasam/core/ai-instructions'
import { ddmm } from '#hosomuasam/core/dates'
import { khacHetHang } from '#hosomuasam/core/independence'
import { dinhDangSo, so } from '#hosomuasam/core/numbers'
import {
  apDungBaoGia,
  BO_QUA_DONG,
  chiaLuot,
  deXuat,
  DONG_MOI,
  giongHoaDon,
  KHONG,
  type QuotationChoice,
  type QuotationOfFiles,
  type RowTarget,
  tachBaoGia,
  tepCuaLuot,
  TOI_DA_MOT_LUOT,
} from '#hosomuasam/core/quotation-reading'
import { kiemBaoGia } from '#hosomuasam/core/quotations'
import { toast } from '#hosomuasam/messages'
import { daChot, henLuu, S } from '#hosomuasam/page'
import { askAi, fileForAi, jsonOf } from '#utils/server/ai-gateway'
import { showSize } from '#utils/offline/attachments'
import { readShown } from '#utils/numbers'
import { dinhKemTep } from './files'

interface Reader {
  dialog: Dialog
  goiId: string
  /** "gop": all three quotations. */
  cot: string
  files: File[]
  state: 'choosing' | 'reading' | 'failed' | 'read'
  problem: string
  batches: number
  targets: RowTarget[]
  choices: QuotationChoice[]
  stop: AbortController
}

const hasAllPrices = () =>
  !!S.goi?.items.length && S.goi.items.every(({ g }) => [0, 1, 2].every((column) => so(g?.[column]) > 0))

/** Those of a paid package stay: its files are kept as proofs, and not read. */
const lacksPrices = () => !daChot() && !hasAllPrices()

export function moDocBaoGia(chosenColumn = 'gop', given: File[] = []) {
  if (!S.goi || !me.writes) return
  const reader: Reader = {
    dialog: undefined as never, // right below
    goiId: S.goiId,
    cot: chosenColumn,
    files: given,
    state: 'choosing',
    problem: '',
    batches: 1,
    targets: [],
    choices: [],
    stop: new AbortController(),
  }
  const view = () => body(reader)
  reader.dialog = openDialog({
    title: '🤖 Đọc báo giá',
    size: 'xl',
    body: view,
    cancel: 'Đóng',
    buttons: () => buttons(reader),
    closed: () => reader.stop.abort(),
  })
  if (given.length && lacksPrices()) void docBaoGiaAI(reader)
}

const buttons = (reader: Reader) => {
  const reading = reader.state === 'reading'
  const read = reader.state === 'read' && reader.choices.length > 0
  return html`<button
      type="button"
      class="btn btn-outline-secondary"
      ?disabled=${reading}
      @click=${() => keepOnly(reader)}
    >
      📁 Chỉ lưu file, không đọc
    </button>
    <button
      type="button"
      class=${read ? 'btn btn-outline-secondary' : 'btn btn-primary'}
      ?hidden=${daChot()}
      ?disabled=${reading}
      @click=${() => docBaoGiaAI(reader)}
    >
      Đọc báo giá
    </button>
    ${
      read
        ? html`<button type="button" class="btn btn-primary" @click=${() => accept(reader)}>Áp dụng</button>`
        : nothing
    }`
}

function about() {
  if (daChot()) return html`<p>Gói đã thanh toán xong: file được lưu làm chứng cứ, giá giữ nguyên.</p>`
  return html`<p>
      Chọn file báo giá (PDF, ảnh chụp — chọn bao nhiêu file cũng được, app đọc lần lượt).
      <b>Một file gộp cả 3 báo giá cũng được</b>: app tách từng báo giá và điền lần lượt cột 1, 2, 3. AI đọc tên hàng,
      số lượng, đơn giá và <b>thuế suất từng dòng</b>; app tự kiểm lại bằng số (cộng tiền hàng, ghép dòng vào các dòng
      thuế cuối bảng) trước khi điền.
    </p>
    ${
      hasAllPrices()
        ? html`<p>
            Gói đã có đủ giá 3 báo giá. Nếu chỉ cần lưu file làm chứng cứ: chọn file rồi bấm 📁 Chỉ lưu file, không đọc
            (app không đọc lại, không đổi giá).
          </p>`
        : nothing
    }`
}

function body(reader: Reader) {
  const reading = reader.state === 'reading'
  const columns = COT_BG.map(([value, label]) => {
    if (value === 'nt') return { value, label }
    const name = S.goi?.bao_gia?.[Number(value)]?.ten?.trim()
    const priced = S.goi?.items.some(({ g }) => so(g?.[Number(value)]) > 0)
    return { value, label: `${label}${name ? ` — ${name}` : ''}${priced ? ' (đã có giá — sẽ ghi đè)' : ''}` }
  })
  const all = 'Cả 3 báo giá — 1 file gộp (đọc: tách ra cột 1, 2, 3 · lưu: gắn cho cả 3 báo giá)'
  return html`${about()}
    ${selectField(
      'cotBaoGia',
      'File này là',
      options([{ value: 'gop', label: all }, ...columns], reader.cot),
      (value) => {
        reader.cot = value
        if (reader.state === 'read') offer(reader, quotationsOf(reader))
      },
      { look: 'mb-3', disabled: reading },
    )}
    ${uploadZone({
      id: 'tepBaoGia',
      text: '📎 File báo giá',
      note: 'PDF, ảnh chụp — kéo thả hoặc bấm để chọn',
      accept: '.pdf,application/pdf,image/*',
      multiple: true,
      disabled: reading,
      pick(files) {
        Object.assign(reader, { files, state: 'choosing', choices: [] })
        redraw()
        if (lacksPrices()) return docBaoGiaAI(reader)
      },
    })}
    ${
      reader.files.length
        ? html`<p class="mt-2 mb-0 text-break">
            ${reader.files.map(({ name, size }) => `${name} (${showSize(size)})`).join(' · ')}
          </p>`
        : nothing
    }
    <div class="mt-3" aria-live="polite">${outcome(reader)}</div>`
}

function outcome(reader: Reader) {
  const { state, batches, problem } = reader
  if (state === 'reading')
    return html`<p>
      <span class="spinner-border spinner-border-sm" aria-hidden="true"></span> AI đang đọc báo giá… (15 giây – 1
      phút${batches > 1 ? ` mỗi lượt, ${batches} lượt` : '; file gộp nhiều báo giá lâu hơn'})
    </p>`
  if (state === 'failed')
    return html`<p role="alert"><span class="k-st bad">Lỗi</span> Không đọc được báo giá: ${problem}</p>`
  return state === 'read' ? veKetQuaBaoGia(reader) : nothing
}

// ---- reading

const columnsOf = (column: string) => (column === 'gop' ? ['0', '1', '2'] : [column])

function keepOnly({ dialog, files, cot }: Reader) {
  if (!files.length) return toast('Chưa chọn file', 'loi')
  dialog.close()
  return dinhKemTep(files, columnsOf(cot))
}

function confirmInvoices(files: File[]) {
  const names = files.map(({ name }) => name).filter(giongHoaDon)
  if (!names.length) return true
  const list = names.slice(0, 3).join(', ') + (names.length > 3 ? '…' : '')
  return ask({
    title: 'Đọc báo giá',
    text:
      `${names.length} file có tên giống HOÁ ĐƠN / BIÊN NHẬN (${list}).\n\n` +
      'Hoá đơn thanh toán chi phí định kỳ (AI, Google Cloud…) đọc ở nút 🧾 Bảng kê trên thanh đầu trang — không phải ở Đọc báo giá.\n\n' +
      'Vẫn đọc như BÁO GIÁ?',
    yes: 'Vẫn đọc',
  })
}

export async function docBaoGiaAI(reader: Reader) {
  const { files, stop } = reader
  if (reader.state === 'reading') return
  if (!files.length) return toast('Chưa chọn file báo giá', 'loi')
  const large = files.find(({ size }) => size > TOI_DA_MOT_LUOT)
  if (large) return toast(`File ${large.name} quá 18 MB — chụp/quét nhẹ hơn hoặc tách trang`, 'loi')
  if (!(await confirmInvoices(files))) return
  const batches = chiaLuot(files)
  Object.assign(reader, { state: 'reading', batches: batches.length, choices: [] })
  redraw()
  try {
    const found: QuotationOfFiles[] = []
    for (const batch of batches) {
      const names = batch.map((file, at) => `Tệp ${at + 1}: ${files[file]!.name}`)
      const answer = await askAi(
        {
          app: 'hosomuasam',
          system: LOI_DAN_AI,
          text: ['Đọc báo giá trong tệp đính kèm.', ...names].join('\n'),
          files: await Promise.all(batch.map((file) => fileForAi(files[file]!))),
          json: true,
          maxOutputTokens: 32768,
          thinkingBudget: 1024,
        },
        stop.signal,
      )
      found.push(...tachBaoGia(jsonOf(answer)).map((one) => ({ ...one, tep: tepCuaLuot(one, batch) })))
    }
    if (stop.signal.aborted) return
    offer(reader, found)
    reader.state = 'read'
    reader.dialog.changed = true // leaving asks first: reading took its time
  } catch (error) {
    if (stop.signal.aborted) return
    console.error(error)
    Object.assign(reader, { state: 'failed', problem: reasonOf(error) })
  }
  redraw()
}

const quotationsOf = ({ choices }: Reader) => choices.map(({ bg }) => bg)

function offer(reader: Reader, found: QuotationOfFiles[]) {
  if (S.goi) Object.assign(reader, deXuat(S.goi, found, reader.cot))
}

// ---- what was read

export function veKetQuaBaoGia(reader: Reader) {
  return reader.choices.length
    ? reader.choices.map((choice, at) => quotation(reader, choice, at))
    : html`<p role="alert">Không thấy báo giá nào trong file đã chọn — kiểm lại file rồi bấm Đọc báo giá.</p>`
}

const change = (take: (value: string) => void) => (event: Event) => {
  take((event.target as HTMLInputElement).value)
  redraw()
}

/** As many rows as the package has are paired with its goods all the same. */
function ofOther({ items }: QuotationChoice['bg']) {
  const names = (lines: { ten: string }[]) => lines.map(({ ten }) => ten)
  return khacHetHang(names(S.goi?.items ?? []), names(items))
    ? ['Không mặt hàng nào giống gói này — có thể là báo giá của gói khác.']
    : []
}

function quotation(reader: Reader, choice: QuotationChoice, at: number) {
  const { bg } = choice
  const { canhBao, dat } = kiemBaoGia(bg)
  const facts = [
    bg.so && `số ${bg.so}`,
    ddmm(bg.ngay) || bg.ngay,
    bg.ncc.mst && `MST ${bg.ncc.mst}`,
    bg.tep.map((file) => reader.files[file]?.name).join(', '),
  ]
  return html`<section class="card card-body mb-3">
    <div class="row g-2 align-items-end mb-2">
      <div class="col-md">
        <h3 class="h6 mb-0">${at + 1}. ${bg.donVi || '(không rõ đơn vị báo giá)'}</h3>
        <span class="text-break">${facts.filter(Boolean).join(' · ')}</span>
      </div>
      <div class="col-md-5">
        <label class="form-label mb-0" for="cot-bg-${at}">Điền vào</label>
        <select class="form-select" id="cot-bg-${at}" @change=${change((value) => (choice.cot = value))}>
          ${options([...COT_BG.map(([value, label]) => ({ value, label })), { value: KHONG, label: 'Không điền' }], choice.cot)}
        </select>
      </div>
    </div>
    ${[...canhBao, ...ofOther(bg)].map((text) => html`<div class="text-danger">⚠ ${text}</div>`)}
    ${dat.map((text) => html`<div class="text-success">✓ ${text}</div>`)}
    ${bg.ghiChu ? html`<div>${bg.ghiChu}</div>` : nothing}
    <table class="table k-table k-stack mt-2 mb-0">
      <thead>
        <tr>
          <th>Dòng trong báo giá</th>
          <th>ĐVT</th>
          <th class="k-num">SL</th>
          <th class="k-num">Đơn giá ${bg.ngoaiTe} ${bg.gomVat ? 'gồm VAT' : 'chưa VAT'}</th>
          <th>VAT %</th>
          <th>Điền vào dòng hàng</th>
        </tr>
      </thead>
      <tbody>
        ${bg.items.map((_, line) => row(reader, choice, at, line))}
      </tbody>
    </table>
  </section>`
}

function row({ targets, choices }: Reader, choice: QuotationChoice, at: number, line: number) {
  const { ten, dvt, sl, dg, dgGom, kt } = choice.bg.items[line]!
  const rate = choice.vat[line]!
  const nameOf = (target: RowTarget, place: number) =>
    'item' in target
      ? `${place + 1}. ${target.item.ten || '(chưa có tên)'}`
      : `＋ ${choices[target.bg]!.bg.items[target.dong]!.ten}`
  const places = [
    ...targets.map((target, place) => ({ value: String(place), label: nameOf(target, place) })),
    { value: String(DONG_MOI), label: '＋ Thêm thành dòng riêng' },
    { value: String(BO_QUA_DONG), label: 'Bỏ qua dòng này' },
  ]
  return html`<tr>
    <td class="k-wrap">
      ${line + 1}. ${ten}${kt ? html`<small class="d-block text-secondary k-lines">${kt}</small>` : nothing}
    </td>
    <td data-label="ĐVT">${dvt}</td>
    <td class="k-num" data-label="SL">${dinhDangSo(sl)}</td>
    <td class="k-num" data-label="Đơn giá">${dinhDangSo(dgGom ?? dg)}</td>
    <td data-label="VAT %">
      <input
        class=${rate.trim() ? 'form-control form-control-sm' : 'form-control form-control-sm border-warning bg-warning-subtle'}
        style="width:4.5rem"
        inputmode="decimal"
        aria-label="VAT dòng ${line + 1}, báo giá ${at + 1}"
        .value=${unlessTyped(rate)}
        @input=${change((value) => (choice.vat[line] = value))}
      />
    </td>
    <td data-label="Điền vào">
      <select
        class="form-select form-select-sm"
        style="max-width:20rem"
        aria-label="Dòng hàng cho dòng ${line + 1}, báo giá ${at + 1}"
        @change=${change((value) => (choice.dich[line] = Number(value)))}
      >
        ${options(places, String(choice.dich[line]))}
      </select>
    </td>
  </tr>`
}

/** Empty: not known yet. */
function isRate(text: string) {
  const rate = readShown(text)
  return !text.trim() || (rate !== null && rate >= 0 && rate <= 100)
}

function accept(reader: Reader) {
  const { dialog, files, choices, goiId } = reader
  const pack = S.goi
  if (!pack || S.goiId !== goiId) {
    dialog.close()
    return toast('Đã chuyển sang gói khác — bỏ kết quả AI vừa đọc', 'loi')
  }
  if (reader.targets.some((target) => 'item' in target && !pack.items.includes(target.item))) {
    offer(reader, quotationsOf(reader))
    redraw()
    return toast('Gói vừa được tải lại bản mới — xem lại các dòng rồi bấm Áp dụng', 'vang')
  }
  const unread = choices.flatMap(({ cot, dich, vat }, at) =>
    vat.flatMap((rate, line) =>
      cot === KHONG || dich[line] === BO_QUA_DONG || isRate(rate)
        ? []
        : `“${rate}” (báo giá ${at + 1}, dòng ${line + 1})`,
    ),
  )
  if (unread.length) return toast(`Thuế suất VAT phải từ 0 đến 100%: ${unread.join('; ')}`, 'loi')
  const done = apDungBaoGia(pack, reader.targets, choices)
  for (const number of done.trungCot) toast(`Hai báo giá cùng điền vào một cột — báo giá ${number} bị bỏ qua`, 'vang')
  henLuu()
  dialog.close()
  redraw()
  if (files.length && done.cot.length) void dinhKemTep(files, (_, at) => done.cotCuaTep.get(at) ?? done.cot)
  if (done.tepCu.length)
    toast(`Cột vừa điền còn file của đơn vị trước: ${done.tepCu.join(', ')} — bấm ✕ cạnh tên file để gỡ.`, 'vang')
  if (done.nguoiKhac)
    toast(
      `Đơn giá là của ${done.nguoiKhac}, còn nhà thầu của gói đang là ${S.goi!.ncc.ten} — chọn lại nhà thầu.`,
      'loi',
      {
        nhan: 'Chọn nhà thầu',
        tab: 'hd',
      },
    )
  toast(
    `Đã điền ${done.o} ô giá${done.them ? `, thêm ${done.them} dòng hàng` : ''}.` +
      (done.khacVat ? ` ${done.khacVat} ô VAT khác thuế suất đã có — giữ thuế suất cũ, kiểm lại.` : '') +
      (done.thieuVat
        ? ` ${done.thieuVat} dòng giá GỒM VAT chưa có thuế suất — CHƯA điền, nhập VAT rồi Áp dụng lại.`
        : '') +
      (done.ngoaiTe.length ? ` Báo giá ${done.ngoaiTe.join(', ')} ghi bằng ngoại tệ — CHƯA điền giá.` : ''),
    done.khacVat || done.thieuVat || done.ngoaiTe.length ? 'vang' : '',
  )
}
