// The finished-lot book of the traceability page.
import '#eudr/containers'
import '#eudr/plots'
import '#eudr/blending'
import { EudrLots } from '#eudr/lots'
import { lotBookView } from '#eudr/lots/book'

export const view = lotBookView
export const open = () => EudrLots.init()
