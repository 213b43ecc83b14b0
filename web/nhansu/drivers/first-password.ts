// The password that all new accounts of drivers begin with. It is typed once, stored for administrators, and never shown.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { firstPassword, LEAST, setFirstPassword } from './accounts'

/** The password that new accounts begin with; asked for when none is stored. Undefined: the person left. */
export function readyPassword(): Promise<string | undefined> {
  return firstPassword().then((stored) => stored || askFirstPassword())
}
const askFirstPassword = () =>
  new Promise<string | undefined>((answer) => {
    let password: string | undefined
    openDialog({
      title: '🔑 Mật khẩu ban đầu của tài xế',
      body: ({ element }) =>
        html`<p>
            Mọi tài khoản tài xế mới bắt đầu bằng mật khẩu này. Hãy báo cho tài xế và đổi mật khẩu riêng sau khi cấp.
          </p>
          <label class="form-label k-req" for="${element.id}-first">Mật khẩu ban đầu</label>
          <input class="form-control" id="${element.id}-first" type="password" autocomplete="new-password" />`,
      save: {
        label: 'Lưu mật khẩu ban đầu',
        async run({ element }) {
          const typed = element.querySelector('input')!.value.trim()
          if (typed.length < LEAST) throw new Error(`Mật khẩu ≥ ${LEAST} ký tự.`)
          await setFirstPassword(typed)
          password = typed
        },
      },
      closed: () => answer(password),
    })
  })
