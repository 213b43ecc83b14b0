// The steps of a package and what its checks find.
import { redraw } from '#components/screens'
import '#hosomuasam/checks/checks'

redraw()
