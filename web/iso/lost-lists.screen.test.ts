/*
 * Checks that the view of a person's tasks stops praising finished work and names the missing list
 * as soon as one of the gathered lists has failed.
 */
import { render } from 'lit-html'
import { expect, test } from 'vitest'
import { publish } from '#utils/modules'
import { GATHERED } from './lost-lists'
import { view } from './mywork/mywork-tab'
import { allNCRs, failed, loaded } from './page'

test('nobody hears that all work is done while a list is missing', () => {
  publish({ currentUser: { id: 'an' } })
  allNCRs.length = 0 // of an earlier file
  const text = () => {
    render(view(), document.body)
    return document.body.textContent
  }
  for (const name of GATHERED) loaded.add(name)
  expect(text()).toContain('Bạn đã xử lý xong mọi việc')
  // The list stays marked as loaded too, so the failure has to win over that mark.
  failed.add('ncrs')
  expect(text()).toContain('Không tải được: sự không phù hợp.')
  expect(text()).not.toMatch(/xong mọi việc|không có việc nào/)
})
