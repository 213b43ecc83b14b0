// "Bón phân": the yearly fertiliser programme. The page sets the module up at the first opening.
export { view } from '#sanluong/fertiliser'
