// The pages on personal data are plain text; only what the company may change comes from the settings.
import { settings } from '#utils/settings'

for (const place of document.querySelectorAll<HTMLElement>('[data-setting]')) {
  const name = place.dataset.setting as 'companyName' | 'policyVersion' | 'supportPhone' | 'supportEmail'
  place.textContent = settings[name]
}
