// The tank board, on the traceability page and inside the factory page.
import { EudrBlending } from './blending'
import { board } from './blending-board'

export const view = board
export const open = () => EudrBlending.init()
