// The traceability page: who is here, whose gardens the page shows, for which factory and sales channel.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { filterSelect } from '#components/fields/select-field'
import type { User } from 'firebase/auth'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { currentTab, goToTab, openLinked, startFrame } from '#components/page/frame'
import { inAddress } from '#components/page/place'
import { empty, redraw, show } from '#components/screens'
import { EudrAccess } from '#eudr/access'
import { EudrChannels } from '#eudr/channels'
import { tabLabels } from '#eudr/factories'
import type {} from '#eudr/page'
import { EudrToll } from '#eudr/toll/toll'
import { startPage } from '#profile/start'
import { accountChip } from '#profile/account'
import { BLENDING } from '#records/blending'
import { factories, type FactoryCode } from '#records/factories'
import { FINISHED_LOTS } from '#records/finished-lots'
import { MAP_COPY } from '#records/garden-map'
import type { CurrentUser } from '#utils/current-user'
import { deviceText, keepInTab, keepOnDevice, tabText } from '#utils/device-store'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { groups, type EudrTab } from './tabs'

const FACTORY = 'currentFactory' // this browser tab's, also on the factory page
/** What staff chose on the same device says nothing of a partner's goods. */
const PARTNERS_FACTORY = 'partnersFactory'

let mode: 'company' | 'toll' = 'company'
let partner = ''

function isHere({ number, toll }: EudrTab) {
  if (mode === 'toll' ? !toll : toll === 'only') return false
  return number !== 8 || EudrChannels.showsStatements()
}
/** Tanks and lots are called after what the factory works. */
function named(tab: EudrTab): EudrTab {
  const [tanks, lots] = tabLabels(modules.currentEudrFactory ?? '')
  return tab.number === 4 ? { ...tab, label: tanks } : tab.number === 5 ? { ...tab, label: lots } : tab
}
const groupsHere = () => groups.map(({ label, tabs }) => ({ label, tabs: tabs.filter(isHere).map(named) }))

/** Other gardens, another factory: the tab in front reads anew, or the first one where they do not have it. */
const again = () => void goToTab(currentTab()).then((opened) => opened || goToTab())

function setEudrMode(next: typeof mode) {
  mode = next
  publish({ eudrMode: mode })
  again()
}

function choosePartner(id: string) {
  partner = id
  again()
}

export function setEudrFactory(factory: string) {
  publish({ currentEudrFactory: factory })
  keepInTab(modules.eudrIsPartner ? PARTNERS_FACTORY : FACTORY, factory)
  redraw()
  if (currentTab()) again()
}

const partners = () => EudrToll.getPartners().filter(({ deletedAt }) => !deletedAt)

/** The partners in the header's choice; the partner screens say when there are others. */
async function renewPartnerChoice() {
  await EudrToll.ensureLoaded().catch(console.warn)
  redraw()
}

const channelButton = (key: string, label: string) =>
  html`<button
    type="button"
    data-ch=${key}
    class=${EudrChannels.get() === key ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
    aria-pressed=${EudrChannels.get() === key}
    @click=${() => EudrChannels.set(key)}
  >
    ${label}
  </button>`

function toolBar() {
  const allowed = EudrAccess.allowedFactories()
  const codes = (Object.keys(factories) as FactoryCode[]).filter((code) => !allowed || allowed.includes(code))
  return html`<div class="k-bar px-3 pt-2">
    ${filterSelect(
      'eudrFactorySelect',
      'Nhà máy',
      choices(
        codes.map((code) => ({ value: code, label: `${code} · ${factories[code].shortName}` })),
        modules.currentEudrFactory ?? '',
      ),
      setEudrFactory,
    )}
    ${
      modules.eudrIsPartner || !partners().length
        ? nothing
        : html`${filterSelect(
            'eudrModeSelect',
            'Nguồn mủ',
            choices(
              [
                { value: 'company', label: 'Vườn công ty' },
                { value: 'toll', label: 'Gia công cho đối tác' },
              ],
              mode,
            ),
            (value) => setEudrMode(value as typeof mode),
          )}
          ${
            mode === 'toll'
              ? html`${filterSelect(
                  'eudrPartnerSelect',
                  'Đối tác',
                  choices(
                    partners().map(({ id, name }) => ({ value: id, label: name })),
                    partner,
                    '— Chọn đối tác —',
                  ),
                  choosePartner,
                )}
                ${
                  me.writes
                    ? button('➕', async () => (await import('#eudr/toll/partner-tab')).openModal(), {
                        title: 'Tạo đối tác',
                      })
                    : nothing
                }`
              : nothing
          }`
    }
    <div class="btn-group" role="group" aria-label="Kênh bán hàng" id="eudrChannelSwitch">
      ${channelButton('all', 'Mọi kênh')}
      ${EudrChannels.keys().map((key) => {
        const { icon, short } = EudrChannels.profile(key)
        return channelButton(key, `${icon} ${short}`)
      })}
    </div>
  </div>`
}

const chosenFactory = () => tabText(FACTORY) || deviceText(FACTORY)

/** A partner knows its rubber, not the company's factories: the page opens at the one that works it. */
async function goWhereGoodsAre() {
  const chosen = tabText(PARTNERS_FACTORY)
  if (chosen) return publish({ currentEudrFactory: chosen })
  try {
    const found = await Promise.all(
      [FINISHED_LOTS, BLENDING].map((name) => FirestoreService.getDocs(name, { limit: 1 })),
    )
    const factory = found.flat().find((one) => one.factory)?.factory
    if (factory) publish({ currentEudrFactory: String(factory) })
  } catch (error) {
    console.warn('[EUDR] nhà máy:', (error as Error).message)
  }
}

/** People of the company may have used this device before, and not signed out. */
async function forgetCompany(uid: string) {
  for (const key of Object.values(MAP_COPY)) keepOnDevice(key, undefined)
  await (await import('#utils/lists/catalog-store')).claimCopies(uid)
}

async function open({ uid }: CurrentUser, account: User) {
  const { claims } = await account.getIdTokenResult()
  const eudrIsPartner = claims.userType === 'partner'
  const isOwn = () => !eudrIsPartner // a partner has no other
  const linked = {
    mode: inAddress('mode', {
      read: () => (isOwn() && mode === 'toll' ? mode : ''),
      take: (next) => isOwn() && setEudrMode(next === 'toll' ? next : 'company'),
    }),
    partner: inAddress('partner', { read: () => (isOwn() && mode === 'toll' ? partner : ''), take: choosePartner }),
    factory: inAddress('nm', {
      read: () => modules.currentEudrFactory,
      take: (code) => Object.hasOwn(factories, code) && setEudrFactory(code),
    }),
  }
  const plot = new URLSearchParams(location.search).get('plot')
  if (eudrIsPartner || linked.mode === 'toll') {
    mode = 'toll'
    partner = eudrIsPartner ? String(claims.partnerId ?? '') : linked.partner
  }
  if (Object.hasOwn(factories, linked.factory)) publish({ currentEudrFactory: linked.factory })
  publish({ eudrIsPartner, eudrPartnerId: partner, eudrMode: mode })
  if (eudrIsPartner) {
    forgetCompany(uid).catch(console.warn)
    await goWhereGoodsAre()
  }
  // A partner's account reads no settings of the company: the built-in ones hold for it.
  if (!eudrIsPartner) await Promise.all([EudrAccess.load(), EudrChannels.load(), renewPartnerChoice()])
  import('#eudr/audit').catch(console.warn) // what is written from now on leaves its entry in the change log
  startFrame({
    title: '🌍 Truy xuất nguồn gốc',
    subtitle: () => (mode === 'toll' ? 'Gia công cho đối tác' : 'Vườn cây của công ty'),
    groups: groupsHere,
    user: accountChip,
    under: toolBar,
  })
  EudrAccess.applyFactorySelect()
  // A link from a tank's garden lots shows the lot on the map.
  if (!(await (plot ? goToTab('vuon', plot) : openLinked())))
    show('page', () => empty('Chưa có phần nào mở cho tài khoản này.', html`<a href="/">← Trang chủ</a>`))
}

const numbered = (number: number) => groups.flatMap(({ tabs }) => tabs).find((tab) => tab.number === number)
EudrAccess.canViewTab = (number) => numbered(number)?.for?.() ?? true

publish({
  __isEudrApp: true,
  currentEudrFactory: chosenFactory() || Object.keys(factories)[0],
  getEudrFactory: () => modules.currentEudrFactory,
  getEudrMode: () => mode,
  getTollPartner: () => partner,
  setEudrFactory,
  _populatePartnerSelect: renewPartnerChoice,
  showTab: (number: number) => goToTab(numbered(number)?.key ?? ''),
})

startPage({ open })
