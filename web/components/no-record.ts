// What a page shows to somebody whose personnel record could not be read: without it nobody knows his rights.
import { html } from 'lit-html'
import { empty } from './screens'

export const noRecord = () =>
  empty('Không đọc được hồ sơ nhân sự của tài khoản này.', html`<a href="">↻ Thử lại</a> <a href="/">← Trang chủ</a>`)
