// Quotations with their files, and what the AI words for a package.
import { redraw } from '#components/screens'
import '#hosomuasam/quotations/quotations'
import '#hosomuasam/wording/ai-wording'

redraw()
