// What a page shows to somebody whose personnel record could not be read: without it nobody knows his rights.
import { html } from 'lit-html'
import { topBar } from '#components/page/frame'
import { empty } from '#components/screens'

export const noRecord = () =>
  html`${topBar({ title: document.title })}
    <main class="k-main">
      ${empty(
        'Không đọc được hồ sơ nhân sự của tài khoản này.',
        html`<a class="btn btn-outline-secondary" href="">↻ Thử lại</a>`,
      )}
    </main>`
