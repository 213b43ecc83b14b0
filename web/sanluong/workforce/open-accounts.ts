// Accounts are closed on the personnel page, not with the worker: whoever notes that somebody leaves the gardens hears of his.
import { hasAccount, isEmployed, type Personnel, PERSONNEL, nameOfPerson, employeeNumber } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import { codeKey } from '#utils/text'

const MAX_NAMED = 5

/** In words; '' for most, and where the accounts cannot be read. */
export async function stillOpenAccounts(codes: readonly string[]): Promise<string> {
  if (!codes.length) return ''
  const wanted = new Set(codes.map(codeKey))
  const people = await CatalogCache.list<Personnel>(db, PERSONNEL).catch(() => [])
  const open = people.filter((one) => isEmployed(one) && hasAccount(one) && wanted.has(codeKey(employeeNumber(one))))
  const names = open.slice(0, MAX_NAMED).map((one) => `${nameOfPerson(one)} (${employeeNumber(one)})`)
  if (!open.length) return ''
  return `Tài khoản của ${names.join(', ')}${open.length > MAX_NAMED ? ` và ${open.length - MAX_NAMED} người nữa` : ''} vẫn đăng nhập được sau ngày nghỉ việc: ghi nghỉ việc cả ở trang Nhân sự.`
}
