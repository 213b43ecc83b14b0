// Who sets the limits of the waste water, as the page sees it; the server asks for an administrator.
import type { Personnel } from '#records/personnel'

/** Also for a page that shows an auditor what administrators see: he sets nothing. */
export const setsLimits = (person: { role?: string; _realRole?: string }) =>
  ['admin', 'superadmin'].includes(String(person._realRole ?? person.role ?? '').toLowerCase())

/** As the page greets somebody, and as he signs what he did. */
export const shownName = ({ hoTen, name, username, email }: Personnel) => hoTen || name || username || email || ''
