// People and competence.
export { open, view } from '#src/chatluong/people/people-tab'
