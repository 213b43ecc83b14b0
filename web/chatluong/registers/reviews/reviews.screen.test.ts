/*
 * Adds two people to a new review, names them through their inputs and removes the first, to show
 * that the row left over keeps its own name and does not take that of the input above it.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { modules } from '#utils/modules'
import { QlclXemXet } from './reviews'

test('people of a review keep their names when the one above them goes', async () => {
  await withBackend()
  const before = modules.currentUser
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser
  document.body.innerHTML = '<div id="xxPane"></div>'
  try {
    QlclXemXet.mo()
    QlclXemXet.themTv()
    QlclXemXet.themTv()
    drawNow()
    const names = () => [...document.querySelectorAll<HTMLInputElement>('#xxThanhPhan input[list]')]
    for (const [at, name] of ['Nghiệm', 'Hiền'].entries()) {
      names()[at]!.value = name
      names()[at]!.dispatchEvent(new Event('change'))
    }
    QlclXemXet.xoaTv(0)
    drawNow()
    expect(names().map(({ value }) => value)).toEqual(['Hiền'])
  } finally {
    // Closes the review and restores the user even after a failure, as both live in shared
    // modules.
    QlclXemXet.dong()
    modules.currentUser = before
  }
})
