/*
 * Drives a bulk approval from ticked boxes to stored statuses, against a test backend. Two waiting
 * documents are ticked, then one gets another file in the shared list, and the run has to pass
 * that one over. The search text hides the other, so the question has to name it before it is
 * issued.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { show } from '#components/screens'
import { allDocs, loaded } from '#iso/page'
import type { IsoDocument } from '#records/iso-documents'
import { publish } from '#utils/modules'
import { view, wfBulkRun } from './workflow-tab'

test('many are issued as they were when they were ticked; the question names those that the list does not show', async () => {
  publish({ currentUser: { id: 'tester', role: 'admin' } })
  const one = {
    title: 'Sơ chế',
    status: 'approved',
    pendingFor: 'tester',
    createdBy: 'binh',
    pdfUrl: '/a.pdf',
  } as const
  const waiting = ['a', 'b'].map((id): IsoDocument => ({ ...one, id, docCode: `TT-${id}` }))
  const { documents } = await withBackend(
    Object.fromEntries(waiting.map(({ id, ...doc }) => [`isoDocuments/${id}`, doc])),
  )
  // The screen starts with the same documents as the backend: takeStep compares the ticked copy
  // with the stored one and refuses when they differ.
  allDocs.splice(0, Infinity, ...waiting)
  loaded.add('docs')
  // The list and its mark belong to the module and would otherwise outlast this test.
  onTestFinished(() => {
    allDocs.length = 0
    loaded.delete('docs')
    document.body.innerHTML = ''
  })
  document.body.innerHTML = '<div id="workflow"></div>'
  show('workflow', view)
  const boxes = () => document.querySelectorAll<HTMLElement>('[type=checkbox]')
  await vi.waitUntil(() => boxes().length === 2)
  for (const box of boxes()) box.click()
  // Taken back, exchanged and sent on again before the button is pressed.
  allDocs[1] = { ...waiting[1]!, pdfUrl: '/other.pdf' }
  document.querySelector<HTMLInputElement>('#searchWorkflow')!.value = 'TT-b'
  // Not awaited yet: the run stands still at its question until the button below is clicked.
  const run = wfBulkRun('approve')
  const question = await vi.waitUntil(() => document.querySelector('[role=alertdialog]'))
  expect(question.textContent).toContain('cho 1 tài liệu')
  expect(question.textContent).toContain('danh sách không hiện:\n• TT-a — Sơ chế')
  const yes = [...question.querySelectorAll('button')].find(({ textContent }) => textContent!.trim() === 'Đồng ý')!
  yes.click()
  await run
  expect(['a', 'b'].map((id) => documents.get<IsoDocument>(`isoDocuments/${id}`)!.status)).toEqual([
    'active',
    'approved',
  ])
})
