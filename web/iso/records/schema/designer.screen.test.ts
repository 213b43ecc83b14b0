import { expect, test, vi } from 'vitest'
import { drawNow } from '#components/screens'
import type { FormSchemaField } from '#records/iso-documents'
import { openSchemaDesigner } from './designer'

test('a formula that shows nothing keeps the form open until it is right', async () => {
  const save = vi.fn()
  const fields: FormSchemaField[] = [
    { name: 'can', label: 'Cân', type: 'number' },
    { name: 'tong', label: 'Tổng', type: 'number', computed: true, formula: 'can - bi' },
  ]
  const dialog = openSchemaDesigner({ title: 'Mẫu', fields, save })
  drawNow()
  await dialog.save()
  expect(save).not.toHaveBeenCalled()
  const input = dialog.element.querySelector<HTMLInputElement>('[data-formula] input')!
  input.value = 'can * 2'
  input.dispatchEvent(new Event('input'))
  await dialog.save()
  expect(save).toHaveBeenCalledOnce()
})
