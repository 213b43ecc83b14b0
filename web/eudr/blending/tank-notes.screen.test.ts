/*
 * Runs opening, a foreign write and saving of a note against a test backend, to prove that a save
 * keeps lines stored while the dialog was open.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { tankNotes } from './tank-notes'
import { tankStore } from './tank-store'

test('two shifts write the note of one compartment: the lines of both stay', async () => {
  const { documents } = await withBackend({
    'eudrBlending/n': {
      materialType: 'coagulum',
      code: '7/1',
      factory: 'A4',
      binNumber: 7,
      date: '2026-07-24',
      note: 'Mủ ướt',
    },
  })
  vi.stubGlobal('currentUser', { id: 'ca1', role: 'admin' })
  await tankStore.ensureTanks(['n'])
  tankNotes.openNote('n')
  drawNow()
  // This write comes after openNote took its text, so the typed text below lacks this line and
  // plain overwriting would lose it.
  documents.update('eudrBlending/n', { note: 'Mủ ướt\nĐảo lại sáng mai' })
  const field = document.getElementById('blendingNote') as HTMLTextAreaElement
  field.value = 'Mủ ướt\nĐã rửa ngăn'
  expect(await tankNotes.saveNote('n')).toBe(true)
  expect(documents.get('eudrBlending/n')).toMatchObject({ note: 'Mủ ướt\nĐảo lại sáng mai\nĐã rửa ngăn' })
})
