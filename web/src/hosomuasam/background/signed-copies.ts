// Signed copies of a package's documents, and what earlier ones have taught.
import { redraw } from '#components/screens'
import '#hosomuasam/signed/signed'

redraw()
