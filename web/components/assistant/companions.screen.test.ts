/*
 * Runs the assistant's side features as a person meets them: work items, news and its reminder,
 * the export of unanswered questions, and report templates. The first two tests go through the
 * rendered page and a seeded backend, reading results from the DOM, the stored documents and
 * `chat`. The last two call their functions with plain values and compare what comes back. `chat`,
 * local storage and the current bubble outlive a test, so the hooks reset them around each one.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { ExportedItem, ReadTemplate, TemplateDefinition, WorkList } from '#utils/assistant/protocol'
import { today } from '#utils/dates'
import { publish } from '#utils/modules'
import { unansweredText } from './administration'
import { removeBubble, hoiTinMoi, moBanTin, moViec } from './news'
import './panel'
import { BUTTON_PLACE_KEY, chat } from './state'
import { HoiAI } from './start'

/**
 * One string for each match with white space collapsed, so line breaks in templates do not matter.
 * An empty list means that nothing matched.
 */
const text = (selector: string) =>
  [...document.querySelectorAll(selector)].map((one) => one.textContent!.replace(/\s+/g, ' ').trim())

beforeAll(() => publish({ HoiAI })) // without its watch over the sign-in
afterAll(() => publish({ HoiAI: undefined }))
beforeEach(() => {
  // Assigned into the existing object because the modules under test hold the same one. `access`
  // must be set, or `hoiTinMoi` drops what it fetched.
  Object.assign(chat, {
    access: { goiY: ['Sản lượng hôm qua?'] },
    news: undefined,
    isOpen: false,
    entries: [],
    isBusy: false,
  })
  // Which news was seen or reminded of, and the day of the last invitation, are kept here;
  // leftovers would silence the next test's bubbles.
  localStorage.clear()
})
// Also stops the bubble's timer, which would otherwise run on into later tests.
afterEach(removeBubble)

/**
 * 40 cases but one line of detail, which gives the "1 / 40" below. The tag in that line must come
 * out as text.
 */
const item = {
  trangThai: 'mo',
  tieuDe: 'TSC sai ở tổ 2',
  donVi: 'Đội Veloa',
  maDonVi: 'V',
  so: 40,
  moTu: '2026-11-01',
  chiTiet: ['02/11 · <img src=x> · TSC 3,5'],
}

test('work items: the first one is explained, and a report waits for the next scan', async () => {
  const backend = await withBackend({
    'hoiAIViec/tsc_sai|V': item,
    'hoiAIViec/new|V': { ...item, tieuDe: 'Lạ', so: 1, moTu: '2026-11-02' },
  })
  // Listening starts before the dialog opens, as the event is sent while the list loads. `once`
  // keeps later loads out of the count.
  const heard = vi.fn<(list: WorkList) => void>()
  document.addEventListener('hoiai:viec', (event) => heard((event as CustomEvent<WorkList>).detail), { once: true })
  await moViec('viec')
  // `moViec` does not wait for the dialog it opens, so the articles appear some time after it
  // resolves.
  await vi.waitFor(() => expect(text('article')).toHaveLength(2))
  expect(heard.mock.calls[0]![0].ds).toHaveLength(2)
  const [first, second] = text('article')
  // The title was stored with "tổ 2" and is shown with "điểm tiếp nhận 2".
  expect(first).toContain('TSC sai ở điểm tiếp nhận 2 40 Đội Veloa')
  expect(first).toContain('Danh sách cần kiểm (1 / 40) 02/11 · <img src=x> · TSC 3,5')
  expect(second).toContain('Xem chi tiết (1)')
  expect(document.querySelector('article img')).toBeNull()

  const toggle = document.querySelector<HTMLElement>('article [aria-expanded=true]')!
  toggle.click()
  await vi.waitFor(() => expect(text('.hoiai-pt')).toEqual([]))
  document.querySelector<HTMLElement>('[role=dialog] .btn-close')!.click()
  await moViec('viec')
  expect(text('.hoiai-pt')).toEqual([]) // it stays as the person left it

  document.querySelector<HTMLElement>('article .btn-primary')!.click()
  await vi.waitFor(() => expect(text('[role=alertdialog] h2')).toEqual(['Xác nhận ĐÃ SỬA xong dữ liệu của việc này?']))
  document.querySelector<HTMLElement>('[role=alertdialog] .btn-primary')!.click()
  await vi.waitFor(() => expect(text('[role=dialog] h3')).toEqual(['Chưa xử lý (1)', 'Đã báo xử lý (1)']))
  // The confirmed report reaches the stored document, not just the screen: the status went from
  // `mo` to `bao`.
  expect(backend.documents.get('hoiAIViec/tsc_sai|V')).toMatchObject({ trangThai: 'bao' })

  document.dispatchEvent(new Event('hoiai:doinguoi')) // the next person finds nothing of it
  expect(text('[role=dialog]')).toEqual([])
  backend.documents.delete('hoiAIViec/new|V')
  await moViec('viec')
  // Checked without waiting: until the new list arrives the dialog may show only the loading text,
  // not the previous person's items.
  expect(text('[role=dialog] .modal-body')).toEqual(['Đang tải…'])
  document.querySelector<HTMLElement>('[role=dialog] .btn-close')!.click()
})

test('news reminds once, and its badge goes when it was read', async () => {
  await withBackend({ 'hoiAIViec/tsc_sai|V': { ...item, moTu: new Date().toISOString().slice(0, 10) } })
  localStorage.setItem(BUTTON_PLACE_KEY, '{"x":0.5,"y":0.5}') // the reminder stands above the button
  const button = document.body.appendChild(document.createElement('button'))
  // The reminder looks this class up to find its place. With neither the button nor a top bar it
  // would only set `chat.isInviting`.
  button.className = 'hoiai-nut'
  await hoiTinMoi()
  // One bubble, not two: the reminder comes first, and the invitation gives way while a bubble is
  // up.
  expect([chat.unseenNews, text('.hoiai-bong').length]).toEqual([1, 1])
  expect(text('.hoiai-bong')[0]).toContain('📰 1 tin mới')
  removeBubble()
  // This set of news has had its reminder, so without this key the invitation would now take the
  // free place and the count would be 1 again.
  localStorage.setItem('hoiai_moi_v1', today()) // invited today
  await hoiTinMoi()
  expect([chat.unseenNews, text('.hoiai-bong').length]).toEqual([1, 0])
  button.remove()
  // Below an earlier question it is still the one in sight.
  chat.entries = [
    { vai: 'user', noi: 'Sản lượng?' },
    { vai: 'assistant', noi: '0 kg' },
  ]
  const entries = () => [...document.querySelectorAll('.hoiai-hoi, .hoiai-tra')]
  // Positions follow the order of the entries: the first is at 1, the third at 3, and any other
  // element at 0.
  const place = vi.spyOn(HTMLElement.prototype, 'offsetTop', 'get').mockImplementation(function (this: HTMLElement) {
    return 1 + entries().indexOf(this)
  })
  await moBanTin()
  // Question, answer, bulletin: the bulletin is third, so the list has scrolled to its top.
  expect(document.querySelector('.hoiai-ds')!.scrollTop).toBe(3)
  // The spy sits on the shared prototype and would change layout for later tests.
  place.mockRestore()
  expect([chat.unseenNews, chat.entries.at(-1)?.noi]).toEqual([0, expect.stringContaining('### 📰 Bản tin')])
})

test('unanswered questions as a document', () => {
  // The time falls on the next day, and in the next year, at UTC+7: 22:50 on 31/12/2026 becomes
  // 05:50 on 01/01/2027. The line break in the question and the `goiy` block in the answer are
  // there to be removed.
  const one: ExportedItem = {
    id: '1',
    hoi: 'Giá\ncà phê?',
    at: '2026-12-31T22:50:00Z',
    ten: 'An',
    chucVu: 'Đội trưởng',
    lyText: 'Thiếu nguồn',
    tuDo: true,
    can: '',
    daXuLy: false,
    xuLyBoi: '',
    xuLyLuc: '',
    ghiChuXuLy: '',
    app: '',
    vnd: 12.4,
    ms: 1234,
    congCuChiTiet: ['gia({})'],
    cauKeTiep: 'Sai rồi',
    traLoi: 'Chưa biết.\n```goiy\n["x"]\n```\n',
  }
  // Second in the input but first in the document. Its empty answer is reported as "(đã xoá)".
  const older = { ...one, hoi: 'Cũ', traLoi: '', congCuChiTiet: [], daXuLy: true, ghiChuXuLy: 'đã nối', can: 'kho' }
  const lines = unansweredText({ xuat: [one, older], luc: one.at, tuNgay: '2026-11-02' }, true).split('\n')
  expect(lines.slice(0, 9)).toEqual([
    '# Trợ lý AI Tovu — câu chưa trả lời đúng',
    '',
    'Xuất lúc 01/01/2027 05:50 · từ ngày 02/11/2026 · 2 câu (gồm cả đã xử lý)',
    '',
    '| Lý do | Số câu |',
    '|---|---|',
    '| Thiếu nguồn | 2 |',
    '',
    '## 1. Cũ',
  ])
  expect(lines).toContain('- Lý do: **Thiếu nguồn** (máy dò) · ĐÃ XỬ LÝ: đã nối')
  expect(lines).toContain('(đã xoá)')
  // Runs to the end of the text, so anything extra after the last item fails too. 12.4 is shown as
  // 12 đ and 1234 ms as 1,2 s.
  expect(lines.slice(lines.indexOf('## 2. Giá cà phê?'))).toEqual([
    '## 2. Giá cà phê?',
    '',
    '- Thời gian: 01/01/2027 05:50 · Người hỏi: An (Đội trưởng) · App: ? · 12 đ · 1,2 s',
    '- Lý do: **Thiếu nguồn** (máy dò)',
    '- Cần bổ sung: (không ghi)',
    '- Công cụ đã gọi: ',
    '  - `gia({})`',
    '- Câu người dùng nói tiếp theo: "Sai rồi"',
    '',
    '<details><summary>Câu trả lời của trợ lý</summary>',
    '',
    'Chưa biết.',
    '',
    '</details>',
    '',
  ])
})

test('a template takes what the form holds, and loses fields that another grouping lacks', async () => {
  const { layForm, regrouped } = await import('./report-templates')
  const definition = {
    ten: 'Mẫu',
    nhomTheo: 'ngay',
    hangDuLieu: 5,
    hangCuoiDuLieu: 9,
    cot: [
      { cot: 'A', tieuDe: 'Ngày', truong: 'ngay' },
      { cot: 'B', tieuDe: 'Khô', truong: 'tong' },
    ],
  } as TemplateDefinition
  // A field that the form lacks reads as an empty string, as `cot-1` does below.
  const typed = (values: Record<string, string>) => layForm(definition, (name) => values[name] ?? '')
  // A blank name keeps the old one. The last row, 6, lies before the first, 7, and is raised to 7.
  // The column without a choice ends with null.
  expect(typed({ ten: ' ', hangDuLieu: '7', hangCuoi: '6', 'cot-0': 'ngay' })).toMatchObject({
    ten: 'Mẫu',
    hangDuLieu: 7,
    hangCuoiDuLieu: 7,
    cot: [{ truong: 'ngay' }, { truong: null }],
  })
  // Grouping by `doi` offers `doi` and `tong` but no `ngay`, so the first column loses its field
  // and the second keeps it.
  const truong = { doi: { doi: 'Đội', tong: 'Khô' } } as unknown as ReadTemplate['truong']
  expect(regrouped(definition, 'doi', truong).cot.map((column) => column.truong)).toEqual([null, 'tong'])
})
