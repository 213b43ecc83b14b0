// The tank board, on the traceability page and inside the factory page.
import { EudrBlending } from './blending'
import { blendingBoard } from './blending-board'

export const view = blendingBoard
export const open = () => EudrBlending.init()
