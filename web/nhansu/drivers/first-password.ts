// The password that new accounts of drivers begin with. It is typed once for as long as the page is open, and stored nowhere.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { LEAST } from './accounts'

let known: string | undefined

/** Asked for once. Undefined: the person left. */
export const readyPassword = async () => (known ??= await askFirstPassword())

const askFirstPassword = () =>
  new Promise<string | undefined>((answer) => {
    let password: string | undefined
    openDialog({
      title: '🔑 Mật khẩu ban đầu của tài xế',
      body: ({ element }) =>
        html`<p>
            Tài khoản tài xế cấp trong lần mở trang này bắt đầu bằng mật khẩu này. Hãy báo cho tài xế và đổi mật khẩu
            riêng sau khi cấp: trang không lưu mật khẩu và không xem lại được.
          </p>
          <label class="form-label k-req" for="${element.id}-first">Mật khẩu ban đầu</label>
          <input class="form-control" id="${element.id}-first" type="password" autocomplete="new-password" />`,
      save: {
        label: 'Dùng mật khẩu này',
        run({ element }) {
          const typed = element.querySelector('input')!.value.trim()
          if (typed.length < LEAST) throw new Error(`Mật khẩu ≥ ${LEAST} ký tự.`)
          password = typed
        },
      },
      closed: () => answer(password),
    })
  })
