import { html } from 'lit-html'
import { show } from '#components/screens'
import { auth } from '#utils/backend'
import { settings } from '#utils/settings'

const view = () =>
  html`<header class="k-hero">
    <span class="k-icon" aria-hidden="true">🌳</span>
    <h1 class="h3 m-0">Cổng hiện trường</h1>
    ${auth.currentUser?.displayName || settings.companyName}
  </header>`

void auth.authStateReady().then(() => show('page', view))
