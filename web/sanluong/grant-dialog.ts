// A dialog that gives people rights: a search over everybody with an account, and a list below it.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { nameOfPerson, employeeNumber } from '#records/personnel'
import { reasonOf } from '#utils/reason'
import { redraw, typed } from '#components/screens'
import { departmentName, positionName, allPeople, loadPermMeta, loadPeople, type AccountHolder } from '#sanluong/people'
import { byText, matchesQuery } from '#utils/text'

/** Position and department. */
export const positionAndDepartment = (user: AccountHolder) =>
  [positionName(user), departmentName(user)].filter(Boolean).join(' · ')

interface GrantDialog {
  /** Its elements: the dialog `…Ov`, the search `…Search`, the list `…Body`. */
  id: string
  title: string
  list: () => unknown
  /** What the list stands on, besides the people. */
  load: () => Promise<unknown>
  /** The people are read again. */
  again?: boolean
}

export async function openGrants({ id, title, list, load, again = false }: GrantDialog) {
  let state = 'Đang tải người dùng…'
  openDialog({
    id: `${id}Ov`,
    title,
    size: 'lg',
    guard: false,
    body: () =>
      html`<input
          class="form-control mb-3"
          type="search"
          id="${id}Search"
          placeholder="🔍 Tên, mã hoặc chức vụ"
          aria-label="Tìm người dùng"
          @input=${redraw}
        />
        <div id="${id}Body" style="min-height:50vh">${state || list()}</div>`,
  })
  try {
    await Promise.all([load(), loadPermMeta(), loadPeople({ again })])
    state = ''
  } catch (error) {
    state = `Lỗi tải người dùng: ${reasonOf(error)}`
  }
  redraw()
}

/** Those who are looked for, at most so many; without a search those who hold something. */
export function grantees(id: string, most: number, holds: (user: AccountHolder) => boolean) {
  const search = typed(`${id}Search`)
  const users = search
    ? allPeople
        .filter((user) => matchesQuery(search, nameOfPerson(user), employeeNumber(user), user.id, positionName(user)))
        .slice(0, most)
    : allPeople.filter(holds)
  return { search, users: users.sort(byText(nameOfPerson)) }
}
