// The register of evidence: which documents stand behind the figures, and what rests on each of them.
import { html } from 'lit-html'
import { button } from '#components/button'
import { askOnce } from '#components/dialog'
import { carbonApi } from '#nortanegreen/api/api'
import { forms } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import { addToModule, type Screen, type ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { coTep, moQuanLyTep } from './evidence-files'

const LOAI = ['Hóa đơn', 'Phiếu xuất kho', 'Sổ vận hành', 'COA', 'SDS', 'Báo cáo kỹ thuật', 'Hợp đồng', 'Biên bản']

/**
 * One form serves both cases: a null id finds no record, so the fields start empty and saving
 * adds. With a record they start from its values and saving changes it.
 */
export async function moFormBangChung(ctx: ScreenContext, id: number | null) {
  const record = ctx.evidence?.find((one) => one.id === id)
  const owner = { du_an_id: ctx.duAnId }
  const saved = await forms.moForm({
    tieuDe: record ? 'Sửa bằng chứng' : 'Thêm bằng chứng',
    phu: record?.ma,
    truong: [
      {
        ma: 'ma',
        nhan: 'Mã bằng chứng',
        batBuoc: true,
        giaTri: record?.ma,
        goiY: 'Mã này được gắn vào dòng LCI để truy vết',
      },
      { ma: 'loai', nhan: 'Loại chứng từ', giaTri: record?.loai, danhSach: LOAI },
      { ma: 'chung_tu', nhan: 'Chứng từ / nguồn', rongHet: true, giaTri: record?.chung_tu },
      { ma: 'chu_du_lieu', nhan: 'Chủ dữ liệu', giaTri: record?.chu_du_lieu },
      { ma: 'ngay_chung_tu', nhan: 'Ngày chứng từ', giaTri: record?.ngay_chung_tu },
      { ma: 'mo_ta', nhan: 'Mô tả', kieu: 'textarea', rongHet: true, giaTri: record?.mo_ta },
      { ma: 'ghi_chu', nhan: 'Ghi chú', kieu: 'textarea', rongHet: true, giaTri: record?.ghi_chu },
    ],
    async luu(values) {
      if (!record) return carbonApi.ghi.them('bang_chung', values, owner)
      // Lines name their evidence by its code, and keep the former one.
      const isLast = values.ma !== record.ma && ctx.evidence?.filter(({ ma }) => ma === record.ma).length === 1
      // The lines are fetched only if the code changes and no other record carries the old one.
      // Renaming the sole BC-1 while three lines name it gives three lines; with a second BC-1 in
      // the register they still have evidence, so the list stays empty.
      const left = isLast
        ? (await carbonApi.danhMuc.lci(ctx.duAnId!)).filter((one) => one.evidence_id === record.ma)
        : []
      const lost = `${left.length} dòng LCI vẫn ghi mã ${record.ma} và sẽ không còn bằng chứng trong sổ`
      // Asked only when lines would lose their evidence. A refusal throws before the write, so the
      // record keeps its code.
      if (left.length && !(await askOnce([lost], owner))) throw new Error('Xem lại mã bằng chứng.')
      // The record as it was loaded travels along with the new values.
      return carbonApi.ghi.sua('bang_chung', record.id, values, { ...owner, goc: record })
    },
  })
  // Loading again refreshes the register and the counts; a form closed without saving leaves the
  // screen as it is.
  if (saved) await ctx.veLai()
}

/**
 * Names at most three files and marks the rest with an ellipsis: four files a, b, c, d read "a, b,
 * c…".
 */
const cacTen = (files: readonly { ten_goc: string }[]) =>
  `${files
    .slice(0, 3)
    .map(({ ten_goc }) => ten_goc)
    .join(', ')}${files.length > 3 ? '…' : ''}`

function canhBao({ mat_tep, sai_bam }: NonNullable<ScreenContext['fileCheck']>) {
  // A count of zero makes its entry the number 0, which the filter below removes; otherwise a bare
  // 0 would be printed. Each sentence ends in a space because they are joined without a separator.
  const told = [
    mat_tep.length && `${mat_tep.length} tệp không còn trong kho (${cacTen(mat_tep)}). `,
    sai_bam.length && `${sai_bam.length} tệp có nội dung khác với lúc đính kèm (${cacTen(sai_bam)}). `,
  ]
  return parts.ghiChu(
    html`<b>Phát hiện ${mat_tep.length + sai_bam.length} tệp có vấn đề.</b> ${told.filter(Boolean)}Đính kèm lại bản đúng
      trước khi nộp hồ sơ thẩm tra.`,
    'loi',
  )
}

/** By evidence code, exactly as it is written. */
function theoMa<Item>(
  items: readonly Item[],
  code: (item: Item) => string | null | undefined,
  value: (item: Item) => number,
) {
  const sums = new Map<string, number>()
  for (const item of items) {
    const key = code(item)
    // Items without a code, or with an empty one, are left out. The key is neither trimmed nor
    // changed in case, so BC-1 and bc-1 keep separate sums.
    if (key) sums.set(key, (sums.get(key) ?? 0) + value(item))
  }
  return sums
}

export const bangChung: Screen = {
  async nap(ctx) {
    const id = ctx.duAnId!
    // The four requests run side by side, and if one fails none of the results reaches the
    // context. Lines already loaded are reused as they are; an empty list counts as not loaded and
    // is fetched again.
    const [evidence, fileCounts, fileCheck, lciDS] = await Promise.all([
      carbonApi.danhMuc.bangChung(id),
      carbonApi.dinhKem.dem(id),
      carbonApi.dinhKem.kiemTra(id),
      ctx.lciDS.length ? ctx.lciDS : carbonApi.danhMuc.lci(id),
    ])
    Object.assign(ctx, { evidence, fileCounts, fileCheck, lciDS })
  },
  ve(ctx) {
    // The defaults let the screen draw before loading has finished, with empty counts and no
    // problems.
    const { evidence = [], fileCounts = {}, fileCheck = { tong: 0, mat_tep: [], sai_bam: [] } } = ctx
    // Each line counts as 1, so the sum per code is the number of lines naming it. A code that no
    // line names shows 0.
    const lines = theoMa(
      ctx.lciDS,
      (line) => line.evidence_id,
      () => 1,
    )
    // Entries not counted in the result are left out: of 1500 counted and 9 uncounted under one
    // code, 1500 remains. Without a result the map is empty. The table asks whether the code is
    // present, so a dash means no counted entry, while a real sum of zero is shown as a number.
    const emissions = theoMa(
      (ctx.ketQua?.vet_kiem_toan ?? []).filter((entry) => entry.duoc_tinh),
      (entry) => entry.evidence_id,
      (entry) => entry.phat_thai,
    )
    // Missing and altered files are added together; this one number decides both the warning on
    // top and the look of the integrity tile.
    const problems = fileCheck.mat_tep.length + fileCheck.sai_bam.length
    // Everything below is derived from the context on each draw, so nothing here needs resetting
    // after a change. The tile for attached files compares the number of entries in fileCounts
    // with the number of records: 3 entries for 5 records read 3/5.
    return html`${parts.ghiChu(
      html`Mỗi mã bằng chứng phải truy về được chứng từ gốc: hóa đơn, phiếu xuất kho, sổ vận hành, COA/SDS hoặc báo cáo
        kỹ thuật. Tệp đính kèm được <b>sao chép</b> vào kho cạnh cơ sở dữ liệu và lưu mã băm SHA-256, nên hồ sơ tự chứa
        và chứng minh được chứng từ không bị thay đổi sau khi đính kèm.`,
    )}
    ${problems ? canhBao(fileCheck) : ''}
    ${parts.tileRow(
      parts.oSo('Mã bằng chứng', evidence.length, { chuThich: 'Mỗi mã truy về một bộ chứng từ gốc' }),
      parts.oSo('Đã đính kèm tệp', `${Object.keys(fileCounts).length}/${evidence.length}`, {
        chuThich: 'Phần còn lại chỉ có mô tả nguồn',
      }),
      parts.oSo('Tổng số tệp', fileCheck.tong, { chuThich: 'Lưu trong kho cạnh tệp cơ sở dữ liệu' }),
      problems
        ? parts.oSo('Toàn vẹn', `${problems} vấn đề`, {
            mau: 'loi',
            chuThich: `${fileCheck.mat_tep.length} tệp mất, ${fileCheck.sai_bam.length} tệp bị sửa`,
          })
        : parts.oSo('Toàn vẹn', 'Nguyên vẹn', { mau: 'dat', chuThich: 'Mã băm khớp toàn bộ' }),
    )}
    ${parts.the(
      'Ma trận bằng chứng',
      parts.bang(
        [
          { nhan: 'Mã bằng chứng', ma: true, lay: (one) => one.ma },
          { nhan: 'Chứng từ / nguồn', nho: true, lay: (one) => one.chung_tu || '—' },
          {
            nhan: 'Chủ dữ liệu',
            lay: ({ chu_du_lieu: owner }) =>
              owner
                ? html`<small class="d-block text-truncate" style="max-width:12rem" title=${owner}>${owner}</small>`
                : '—',
          },
          { nhan: 'Dòng LCI', so: true, lay: (one) => tools.so(lines.get(one.ma) ?? 0) },
          {
            nhan: 'Phát thải liên quan',
            so: true,
            lay: (one) => (emissions.has(one.ma) ? tools.so(emissions.get(one.ma)) : '—'),
          },
          {
            nhan: 'Tệp đính kèm',
            lay({ id }) {
              const files = fileCounts[id]
              return files
                ? parts.nhan(`${files.so_tep} tệp · ${coTep(files.tong_kich_thuoc)}`, 'dat')
                : html`<span class="text-secondary">chưa có</span>`
            },
          },
          {
            nhan: '',
            cuoi: true,
            lay: ({ id }) => [
              button('Chứng từ', () => void moQuanLyTep(ctx, id), { look: 'btn btn-link' }),
              button('Sửa', () => void moFormBangChung(ctx, id), { look: 'btn btn-link' }),
            ],
          },
        ],
        evidence,
        { cuon: false, trongText: 'Chưa có mã bằng chứng nào.' },
      ),
      {
        phu: `${evidence.length} mã`,
        khit: true,
        hanhDong: button('Thêm bằng chứng', () => void moFormBangChung(ctx, null), {
          look: 'btn btn-sm btn-primary',
          id: 'them-bc',
        }),
      },
    )}`
  },
}

// Also registers the size formatter, so it can be reached through the module as well as by import.
addToModule('MH_HS', { bangChung, coTep })
