/*
 * Drives the product dialog and the Excel import through the page itself, pressing buttons by
 * their text and then looking at what the test backend has stored. Each test begins with `start`,
 * which lays out an empty page, backend and user and returns a reader of the stored products.
 * Saves finish in their own time, so the steps wait for a visible or stored result before they go
 * on.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import '#components/screens'
import { setCurrentUser } from '#utils/current-user'
import { saveSheets } from '#utils/papers/excel'
import { confirmImportProducts, handleExcelFile } from './import'
import { openProductModal } from './product-form'
import { adminProducts } from './products'

vi.mock('#utils/papers/excel', async (original) => ({
  ...(await original<{ saveSheets: typeof saveSheets }>()),
  // Gives the same rows for whatever file: a heading, a full product, and one with a name only,
  // which is imported too.
  readSheets: async () => [
    {
      rows: [
        ['STT', 'Tên'],
        [1, 'Pin AA', 'Vỉ', 'Điện tử'],
        [2, 'Bút bi'],
      ],
    },
  ],
}))

const clerk = { uid: 'an', role: 'admin', hoTen: 'An' } as const
/**
 * Tries again until a button with exactly this text is drawn, then clicks the first such one.
 */
const press = (text: string) =>
  vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find((one) => one.textContent!.trim() === text)
    if (!button) throw new Error(`no button ${text}`)
    button.click()
  })

async function start() {
  document.body.innerHTML = '<div id="page"></div><div id="dialogs"></div><div id="toasts"></div>'
  const { documents } = await withBackend({}, { as: clerk })
  setCurrentUser('an', clerk)
  // Lists afresh at each call, so it can be polled.
  return () => documents.list<{ name: string; category: string }>('vpp_products').map(({ data }) => data)
}

test('the group that the name suggests is the one that is stored', async () => {
  const stored = await start()
  openProductModal()
  const name = document.getElementById('productName') as HTMLInputElement
  name.value = 'Mực in HP'
  name.dispatchEvent(new Event('input', { bubbles: true }))
  await press('Áp dụng')
  await vi.waitFor(() => expect(document.getElementById('aiCategorySuggestion')).toBeNull()) // drawn again
  await press('💾 Lưu sản phẩm')
  await vi.waitFor(() => expect(stored()).toMatchObject([{ name: 'Mực in HP', category: 'In ấn', unit: 'Hộp' }]))

  // A second one of the same name is asked about.
  await vi.waitFor(() => expect(document.getElementById('productName')).toBeNull())
  // The save does not wait for the reloaded list, and the name check reads that list.
  await vi.waitFor(() => expect(adminProducts).toHaveLength(1))
  openProductModal()
  for (const [id, value] of [
    ['productName', 'mực  in HP'],
    ['productUnit', 'Hộp'],
  ])
    // prettier-ignore
    (document.getElementById(id!) as HTMLInputElement).value = value!
  // Other case and a doubled blank still count as the same name.
  await press('💾 Lưu sản phẩm')
  await press('Xem lại')
  await press('💾 Lưu sản phẩm')
  await press('Vẫn lưu')
  await vi.waitFor(() => expect(stored()).toHaveLength(2))
})

test('a file that a colleague has imported since it was shown makes no second products', async () => {
  const stored = await start()
  await handleExcelFile(new File([], 'a.xlsx'))
  const first = confirmImportProducts()
  await press('Import')
  await first
  expect(stored()).toHaveLength(2)
  // Confirms the same rows again without reading the file anew.
  const second = confirmImportProducts()
  await press('Import')
  await second
  expect(stored()).toHaveLength(2)
  expect(document.getElementById('toasts')!.textContent).toContain('chưa import gì')
})
