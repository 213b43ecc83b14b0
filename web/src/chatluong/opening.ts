// What the page reads at its start, as one file: a slow network takes as long for each small one as for this.
export { syncLocalToFirestore } from '#chatluong/frame/lists'
export { loadFactories, loadPersonnel } from '#chatluong/frame/organisation'
export { loadStaff, staffKnown } from '#chatluong/people/staff'
export { settingsLoaded } from '#chatluong/settings-loaded'
export { sendSheets } from '#chatluong/sheets/sheet-sending'
