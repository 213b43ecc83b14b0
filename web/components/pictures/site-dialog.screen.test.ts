/*
 * Runs the site dialog in a real page against a test backend: values are typed into its fields,
 * buttons are pressed by their label, and then the stored documents and the notice are compared.
 * Each test starts from the same records and opens the dialog itself. The fields appear after a
 * load, so the helpers wait for what they need. The last test closes its dialog by hand, since a
 * refused save leaves it open.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { db } from '#utils/db'
import { moBang } from './site-dialog'

const at = { lat: 11.2, lng: 106.8, by: 'before' }
/**
 * A company, a factory and two departments, one of them without a place. The nine decimals of `va`
 * would show if an untouched site were written back in a shorter form.
 */
const records = {
  'app_settings/truSoCongTy': { ten: 'Trụ sở Công ty', ...at },
  'categoryFactories/A1': { name: 'Nhà máy Veloa', truSo: at },
  'categoryDepartments/va': { name: 'Đội sản xuất Veloa', truSo: { ...at, lat: 11.123456789 } },
  'categoryDepartments/kt': { name: 'Phòng Kỹ thuật' },
}
const field = (id: string) =>
  vi.waitFor(() => {
    const input = document.getElementById(`site-${id}`) as HTMLInputElement | null
    expect(input).not.toBeNull()
    return input!
  })
/**
 * Setting `value` from code sends no events, so both are sent by hand: `input` for each letter,
 * `change` for a finished entry.
 */
async function type(id: string, text: string) {
  const input = await field(id)
  input.value = text
  input.dispatchEvent(new Event('input', { bubbles: true }))
  input.dispatchEvent(new Event('change', { bubbles: true }))
}
/** Notices of other screens may stand above it. */
const told = () => document.querySelector('.k-problem')?.textContent
/**
 * The click comes after the check, so a retry cannot press twice.
 */
const press = (label: string) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === label)
    expect(button).toBeTruthy()
    button!.click()
  })

test('only what was changed is written; an emptied site loses its place and nothing else', async () => {
  const { documents } = await withBackend(records)
  const onSaved = vi.fn()
  moBang(db, { me: () => ({ uid: 'tester' }), onSaved })
  await type('congty', '')
  await type('nm:A1', '')
  await type('dv:kt', '106.7790, 11.2105')
  await press('💾 Lưu')
  await press('Gỡ toạ độ')
  await vi.waitFor(() => expect(onSaved).toHaveBeenCalled())
  expect(onSaved.mock.calls[0]![0].map(({ id }: { id: string }) => id)).toEqual(['dv:kt', 'dv:va'])
  // The company's place is a document of its own and goes as a whole; the factory below loses just
  // `truSo` and keeps its name.
  expect(documents.get('app_settings/truSoCongTy')).toBeNull()
  expect(documents.get('categoryFactories/A1')).toEqual({ name: 'Nhà máy Veloa' })
  expect(documents.get('categoryDepartments/va')).toEqual(records['categoryDepartments/va'])
  const place = { lat: 11.2105, lng: 106.779, by: 'tester', at: expect.any(Date) }
  expect(documents.get('categoryDepartments/kt')).toEqual({ name: 'Phòng Kỹ thuật', truSo: place })
})

test('a unit that a colleague deletes meanwhile keeps no other from being saved', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { documents } = await withBackend(records)
  const onSaved = vi.fn()
  moBang(db, { onSaved })
  await type('dv:kt', '11.2105, 106.7790')
  await type('dv:va', '11.2, 106.7')
  // Deleted after the dialog has read its rows, so the first save still includes this unit and the
  // whole batch is refused.
  documents.commit([{ delete: 'categoryDepartments/kt' }])
  await press('💾 Lưu')
  await vi.waitFor(() => expect(told()).toMatch(/^Phòng Kỹ thuật vừa bị/))
  await press('💾 Lưu')
  await vi.waitFor(() => expect(onSaved).toHaveBeenCalled())
  expect(documents.get('categoryDepartments/va')).toMatchObject({ truSo: { lat: 11.2, lng: 106.7 } })
})

test('who is no administrator is told so and keeps what was typed', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await withBackend(records, { as: { uid: 'lan', role: 'user' } })
  moBang(db)
  await type('dv:kt', '11.2105, 106.7790')
  await press('💾 Lưu')
  await vi.waitFor(() => expect(told()).toMatch(/^Máy chủ từ chối — chỉ/))
  // The text is kept, though in its rewritten form: 106.7790 has become 106.779.
  expect((await field('dv:kt')).value).toBe('11.2105, 106.779')
  await vi.waitFor(() => expect(document.querySelector('[aria-busy=true]')).toBeNull()) // a dialog that saves stays open
  // An open dialog would lie over the pages of the next files.
  await vi.waitFor(() => {
    // Escape is repeated until the question about unsaved input shows, as a dialog that is still
    // busy may not answer the first one.
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }))
    expect(document.body.textContent).toContain('Bỏ, không lưu')
  })
  await press('Bỏ, không lưu')
})
