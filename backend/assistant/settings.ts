// Limits of the assistant, which the company may want to change.

/** Questions of one person a day. */
export const QUESTIONS_A_DAY = 50
/** Đồng a month: when they are spent, the assistant rests until the next one. */
export const BUDGET_A_MONTH = 3_000_000
/** Đồng for a thousand signs that go to the hosted model, and that come back. */
export const PRICE = { sent: 2, received: 16 }
/** How many days back questions without a good answer are shown. */
export const DAYS_LOOKED_BACK = 60
/** Days that the scans look back, and those for hand-overs: what is older is known at the factory. */
export const DAYS_SCANNED = 30
export const DAYS_SCANNED_HANDOVERS = 7
/** Weighed and handed-over kilograms may differ by this share and by so much at the least; latex in cups dries out. */
export const HANDED_ALIKE = { nuoc: 0.03, tap: 0.1, kg: 30 }
