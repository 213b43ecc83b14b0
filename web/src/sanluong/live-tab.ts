// "Diễn biến trực tiếp các đội": a page of its own.
import { html } from 'lit-html'

// The page refreshes itself and stays loaded while other tabs are open.
export const view = () =>
  html`<iframe
    id="dienBienFrame"
    title="Diễn biến trực tiếp các đội"
    src="/dienbien"
    class="border rounded bg-white w-100"
    style="height:calc(100vh - 10.5rem);min-height:24rem"
  ></iframe>`
