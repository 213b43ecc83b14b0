// Values that the company may want to change, for all pages. What concerns one field of work stands in its constants.ts.

/** What the company has set for its embedded back end stands in the head of each page, and in the server's environment. */
interface Surroundings {
  document?: { querySelector: (selector: string) => { getAttribute: (name: string) => string | null } | null }
  process?: { env: { COMPANY_SETTINGS?: string } }
}
const { document, process } = globalThis as Surroundings // service workers have neither
const companySettings =
  document?.querySelector('meta[name="company"]')?.getAttribute('content') ?? process?.env.COMPANY_SETTINGS

const shipped = {
  companyName: 'Công ty Cổ phần Cao su Dorvan',
  groupName: 'Tập đoàn Nortane',
  /** As partners and buyers know it, on labels and on the public page. */
  brandName: 'NORTANE Dorvan',
  /** Behind a word: "Trợ lý AI Dorvan". */
  shortName: 'Dorvan',
  /** Who declares goods for the European Union, until the settings of traceability name another. */
  operatorName: 'Công ty TNHH PT Cao su Dorvan Belrath',
  /** Of new lots, unless map or form says another: 'PEFC', 'CS', or ''. It ends up in declarations. */
  gardenCertificate: 'PEFC',
  /** A sign-in account is the user name at this domain. */
  mailDomain: 'dorvan.example',
  /** Hosts below it, and below the hosting service's own domains, are the production system. */
  domain: 'dorvan.example',
  hostingDomains: ['web.app', 'firebaseapp.com'],
  locale: 'vi-VN',
  /** Telephone of the IT department, shown where somebody cannot sign in. */
  supportPhone: '0000 000 113',
  supportEmail: 'cntt@dorvan.example',
  /** Collections of which records went lost when a copy was put back: see `lost-numbers`. */
  lostNumbers: [] as readonly string[],
  /** Accounts that several people share, by their e-mail: nobody is asked for a recovery address there. */
  sharedAccounts: /^(dungchung|mayca|kiosk)/i,
  /** Version of the personal-data policy that people agree to; a new one asks everybody again. */
  policyVersion: '2026-10-28',
  /** An account signed in on a new device is signed out on the former one. */
  oneDeviceSignIn: false,
  /** The hosted project's public key for web push (87 characters); without it pages do not register for push. */
  pushKey: '',
  /** Where the Android application's releases are: its feed `latest.json`, and the packages that it names. */
  releaseSite: 'https://app.dorvan.example',
  /** Where the group's signing service takes documents. */
  signingAddress: 'https://asia-southeast1-pellam.example/openApiSign',
  /** The outside library of legal texts, which pages only link to. */
  legalLibrary: 'https://thuvienphapluat.vn',
  /** Regions of the server functions: most plain ones, and the newer callable ones. */
  plainRegion: 'us-central1',
  callableRegion: 'asia-southeast1',
  /** Vietnam, Laos and Cambodia: positions outside are typing errors. */
  region: { south: 8, north: 24, west: 100, east: 110 },
  /** A point over the plantations: where maps open, and the weather is asked for, without any better place. */
  centre: { lat: 11.21, lng: 106.78 },
  /** The public weather forecast by the hour. */
  forecast: 'https://api.open-meteo.com',
  /** Where map pictures come from; the maps work without them, on a plain ground. */
  mapTiles: {
    street: 'https://{s}.tile.openstreetmap.org/{z}/{x}/{y}.png',
    satellite: 'https://server.arcgisonline.com/ArcGIS/rest/services/World_Imagery/MapServer/tile/{z}/{y}/{x}',
  },
} as const

type Own =
  | 'companyName'
  | 'groupName'
  | 'brandName'
  | 'shortName'
  | 'operatorName'
  | 'gardenCertificate'
  | 'mailDomain'
  | 'supportPhone'
  | 'supportEmail'
export const settings: Omit<typeof shipped, Own> & Record<Own, string> = {
  ...shipped,
  ...(JSON.parse(companySettings ?? '{}') as object),
}
/** Behind a word, with its blank: "bản đồ vườn DORVAN"; '' without a short name. */
export const companyTag = settings.shortName && ` ${settings.shortName.toUpperCase()}`
/** Whatever else is invented for the sample company is left out in another one. */
export const isSampleCompany = settings.companyName === shipped.companyName
