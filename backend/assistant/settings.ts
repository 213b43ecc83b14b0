// Limits of the assistant, which the company may want to change.

/** Questions of one person a day. */
export const DAILY = 50
/** Đồng a month: when they are spent, the assistant rests until the next one. */
export const BUDGET = 3_000_000
/** Đồng for a thousand signs that go to the hosted model, and that come back. */
export const PRICE = { sent: 2, received: 16 }
/** How many days back questions without a good answer are shown. */
export const LOOKED_BACK = 60
