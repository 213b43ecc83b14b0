// Assurance of test results.
import '#src/chatluong/assurance/module'
import { assuranceTab } from '#src/chatluong/registers'

export const { view, open } = assuranceTab
