// "Dữ liệu nhân sự": personnel files, and who may see them.
export { open, view } from '#sanluong/workforce/data-tab'
