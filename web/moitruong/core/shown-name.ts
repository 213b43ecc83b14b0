// As the waste water's page greets somebody, and as he signs what he did.
import type { Personnel } from '#records/personnel'

export const shownName = ({ hoTen, name, username, email }: Personnel) => hoTen || name || username || email || ''
