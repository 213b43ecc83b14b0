// "Giám sát & Hiện trạng": visits and inventories of all lots. The page sets the module up at the first opening.
export { view } from '#sanluong/overview/overview-tab'
