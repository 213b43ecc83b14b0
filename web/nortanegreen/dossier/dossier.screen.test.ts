/*
 * Draws both dossier screens into a bare page and checks the text that a user would read, along
 * with the small file helpers. The screens get a hand-made context, and the export test also puts
 * mock functions into the shared API object. Its presses build on each other: the result message
 * is module state, so the last step expects the failure left by the one before. Reordering those
 * steps changes what they prove.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { drawNow, show } from '#components/screens'
import { carbonApi } from '#nortanegreen/api/api'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { xuatHoSo } from './dossier-screen'
import { coTep, sangBlob } from './evidence-files'
import { bangChung } from './evidence-screen'

/**
 * Runs of whitespace become one space, so line breaks in the templates don't matter. A selector
 * that matches nothing gives undefined.
 */
const text = (selector: string) => document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim()
/**
 * Here whileBusy simply runs the work, and the given fields come last so that they can override
 * the defaults.
 */
const context = (fields: object) =>
  ({ duAnId: 2025, lciDS: [], whileBusy: (work: () => unknown) => work(), ...fields }) as unknown as ScreenContext
/**
 * Passes a function rather than a finished template, so that a later drawNow draws the current
 * state.
 */
function pageWith(screen: Screen, ctx: ScreenContext) {
  show('noi-dung', () => screen.ve(ctx))
}
beforeEach(() => {
  document.body.innerHTML = '<main id="noi-dung"></main>'
})

test('sizes of files, and a data URL as a file', async () => {
  // The values sit at the borders: 1536 bytes are 1.5 KB and round to 2, and 1,048,575 is one byte
  // short of the step to MB.
  const sizes = [null, 1023, 1536, 1_048_575, 1_048_576].map(coTep)
  expect(sizes).toEqual(['0 B', '1023 B', '2 KB', '1024 KB', '1.0 MB'])
  // The first byte is 255. Five bytes prove that it stayed a single byte and wasn't encoded as
  // text, which would make six.
  const blob = sangBlob(`data:application/pdf;base64,${btoa('\u00ff%PDF')}`)
  expect([blob.type, blob.size]).toEqual(['application/pdf', 5])
})

test('what rests on an evidence code goes by the exact code; problems name three files', () => {
  const files = ['a', 'b', 'c', 'd'].map((ten_goc) => ({ ten_goc }))
  // Only the first entry is counted in the result, so 1.500 is expected and not 1.509.
  const trail = [
    { evidence_id: 'BC-1', duoc_tinh: true, phat_thai: 1500 },
    { evidence_id: 'BC-1', duoc_tinh: false, phat_thai: 9 },
  ]
  pageWith(
    bangChung,
    context({
      evidence: [
        { id: 1, ma: 'BC-1' },
        { id: 2, ma: 'bc-1' },
      ],
      lciDS: [{ evidence_id: 'BC-1' }, { evidence_id: 'BC-1' }],
      ketQua: { vet_kiem_toan: trail },
      fileCheck: { tong: 9, mat_tep: files, sai_bam: [] },
    }),
  )
  expect(text('.alert-danger')).toBe(
    'Phát hiện 4 tệp có vấn đề. 4 tệp không còn trong kho (a, b, c…). Đính kèm lại bản đúng trước khi nộp hồ sơ thẩm tra.',
  )
  const rows = [...document.querySelectorAll('tbody tr')].map((row) =>
    [...row.querySelectorAll('.k-num')].map((cell) => cell.textContent.trim()),
  )
  expect(rows).toEqual([
    ['2', '1.500'],
    ['0', '—'],
  ])
})

test('the whole dossier without PDF; the first failure ends it; who names no target gets nothing', async () => {
  const xuat = {
    workbook: vi.fn(async () => 'w.xlsx'),
    baoCao: vi.fn(async (): Promise<string[]> => ['a.docx', 'b.docx']),
    nhatKy: vi.fn(async () => ({ so_muc: 1234, tep: 'n.xlsx' })),
  }
  const chonThuMucXuat = vi.fn(async () => 'máy')
  Object.assign(carbonApi, { xuat, tep: { chonThuMucXuat } })
  pageWith(xuatHoSo, context({ doanhNghiep: { nguoi_lien_he: 'An' }, heThong: { kha_nang: { xuat_pdf: false } } }))
  const press = async (id: string, told: string) => {
    document.getElementById(id)!.click()
    // An export passes through several awaits, so the page is redrawn and compared until the text
    // fits.
    await vi.waitFor(() => {
      drawNow()
      expect(text('#ket-qua-xuat span') ?? text('#ket-qua-xuat')).toBe(told)
    })
  }
  await press('nut-xuat-tat-ca', 'Đã xuất bộ hồ sơ đầy đủ: 1 workbook thẩm tra, 2 báo cáo Word và nhật ký 1.234 mục.')
  expect(xuat.baoCao).toHaveBeenCalledWith(2025, 'máy', null, { nguoi_lap: 'An' })

  xuat.baoCao.mockResolvedValueOnce([])
  await press('nut-xuat-bc', 'Đã xuất 0 báo cáo Word vào máy')
  expect(document.getElementById('nut-mo-tm')).toBeNull()

  // Forgets the call made by the first full export; otherwise the check below would see that one.
  xuat.nhatKy.mockClear()
  xuat.baoCao.mockRejectedValueOnce(new Error('hỏng'))
  await press('nut-xuat-tat-ca', 'Xuất thất bại: hỏng')
  expect(xuat.nhatKy).not.toHaveBeenCalled()

  // An empty target returns before the old result is cleared, hence the failure message is still
  // expected.
  chonThuMucXuat.mockResolvedValueOnce('')
  document.getElementById('nut-xuat-wb')!.click()
  await Promise.resolve()
  drawNow()
  expect(text('#ket-qua-xuat')).toBe('Xuất thất bại: hỏng')
})
