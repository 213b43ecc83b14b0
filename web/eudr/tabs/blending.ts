// The tank board, on the traceability page and inside the factory page.
import '#eudr/plots' // their certificates
import '#eudr/toll' // partners and material sources by name
import { EudrBlending } from '#eudr/blending'
import { board } from '#eudr/blending/board'

export const view = board
export const open = () => EudrBlending.init()
