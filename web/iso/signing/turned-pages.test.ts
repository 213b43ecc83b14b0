import { expect, test } from 'vitest'
import { onStoredPage } from './turned-pages'

// A page of 595 × 842 as it is stored; the box stands 100 from the left and 50 from the top as the page is shown.
test.each([
  [0, { width: 595, height: 842 }, { x: 100, y: 50, widthPt: 150, heightPt: 60, pageHeightPt: 842 }],
  [90, { width: 842, height: 595 }, { x: 50, y: 842 - 100 - 150, widthPt: 60, heightPt: 150, pageHeightPt: 842 }],
  [180, { width: 595, height: 842 }, { x: 345, y: 732, widthPt: 150, heightPt: 60, pageHeightPt: 842 }],
  [270, { width: 842, height: 595 }, { x: 595 - 50 - 60, y: 100, widthPt: 60, heightPt: 150, pageHeightPt: 842 }],
])('a signature on a page that viewers turn by %s degrees', (turn, page, stored) => {
  expect(onStoredPage({ x: 100, y: 50, widthPt: 150, heightPt: 60 }, turn, page)).toEqual(stored)
})
