// Processing partners work on the pages that name them; elsewhere they read one sentence instead of failures.
import type { User } from 'firebase/auth'
import { applications } from './applications'

export async function keepPartnersOut(account: Pick<User, 'getIdTokenResult'>, { pathname } = location) {
  const { claims } = await account.getIdTokenResult()
  const page = applications.find((one) => one.page === pathname.slice(1).replace(/\.html$/, ''))
  if (claims.userType !== 'partner' || !page || page.partners) return false
  const box = document.createElement('main')
  box.className = 'k-state'
  const said = document.createElement('b')
  said.textContent = `Trang “${page.name}” dành cho nhân viên công ty.`
  const back = document.createElement('a')
  Object.assign(back, { href: '/', className: 'btn btn-primary', textContent: '← Trang chủ' })
  box.append(said, back)
  document.body.replaceChildren(box)
  return true
}
