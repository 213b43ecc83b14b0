import { html } from 'lit-html'
import { expect, test, vi } from 'vitest'
import * as device from '#utils/offline/field-store'
import { drawNow, valueOf } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { openFieldForm } from './field-form'

test('a half-typed form that comes back tells what others have stored since, and not what it had filled in itself', async () => {
  let kept: device.KeptForm | undefined
  vi.spyOn(device, 'keepTyped').mockImplementation(async (_by, _name, form) => void (kept = structuredClone(form)))
  const store = { get: async () => kept, delete: async () => {} } // the page goes, and what it kept stays
  vi.spyOn(device, 'fieldStore').mockReturnValue(store as never)

  const field = (name: string) => document.querySelector<HTMLInputElement>(`[aria-label="${name}"]`)!
  function open(note: string) {
    const form: Record<string, string> = { Lô: '', 'Diện tích': '', 'Ghi chú': note }
    const view = (name: string) => {
      const take = (event: Event) => {
        form[name] = valueOf(event)
        if (name === 'Lô') form['Diện tích'] = '2,5' // it comes with the lot
        drawNow()
      }
      return html`<input aria-label=${name} .value=${unlessTyped(form[name])} @input=${take} />`
    }
    const typed = { name: 'diary', read: () => form, restore: (state: typeof form) => Object.assign(form, state) }
    return openFieldForm(typed, { title: 'Nhật ký', body: () => Object.keys(form).map(view) })
  }
  function type(name: string, text: string) {
    field(name).focus()
    field(name).value = text
    field(name).dispatchEvent(new Event('input', { bubbles: true }))
  }

  const first = open('Bón sáng')
  type('Lô', 'VA1')
  expect(field('Diện tích').value).toBe('2,5')
  type('Diện tích', '2')
  type('Ghi chú', 'Bón chiều')
  await vi.waitFor(() => expect(kept?.state).toMatchObject({ 'Ghi chú': 'Bón chiều' }))
  first.close()

  const again = open('Bón hai buổi')
  await vi.waitFor(() => {
    drawNow()
    expect(again.element.querySelector('[role=status]')?.textContent).toContain(
      'người khác đã ghi: Ghi chú “Bón hai buổi”. Hãy',
    )
  })
  expect(['Lô', 'Diện tích', 'Ghi chú'].map((name) => field(name).value)).toEqual(['VA1', '2', 'Bón chiều'])
  again.close()
})
