// "Sổ đất (pháp lý)": land titles with their lots, scans and legal boundaries.
export { view } from '#sanluong/land-titles/title-tab'
