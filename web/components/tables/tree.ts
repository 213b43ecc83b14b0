// A tree that opens branch by branch: `tree({ nodes, open, chosen, pick, redraw })`. `open` holds the ids of the open
// branches; it belongs to the screen.
import { html, nothing, type TemplateResult } from 'lit-html'
import { redraw } from '#components/screens'
import { longList } from './unroll'

export interface TreeNode {
  id: string
  label: unknown
  /** At the right end: a count, a status, buttons. */
  extra?: unknown
  /** A function is asked when the branch is opened: for what has thousands below it. */
  children?: readonly TreeNode[] | (() => readonly TreeNode[])
}

export interface Tree {
  nodes: readonly TreeNode[]
  open: Set<string>
  chosen?: string | null
  pick?: (id: string) => void
  /** Opens or folds a branch in place of the tree. Then a press on a branch does only this, and `pick` is for leaves. */
  turn?: (id: string) => void
  label?: string
  /** A press on the chosen branch leaves it open: only its twig folds it. */
  steady?: boolean
}

export function tree({ nodes, open, chosen, pick, label = 'Cây', steady, turn: own }: Tree) {
  const turn = (id: string, wanted = !open.has(id)) => {
    if (own) return wanted === open.has(id) ? undefined : own(id)
    if (wanted) open.add(id)
    else open.delete(id)
    redraw()
  }
  const keys = (event: KeyboardEvent) => {
    const rows = [...(event.currentTarget as Element).querySelectorAll<HTMLElement>('.k-node')]
    const row = (event.target as Element).closest<HTMLElement>('.k-node')
    if (!row) return
    const at = rows.indexOf(row)
    const { id = '', branch } = row.dataset
    if (event.key === 'ArrowDown') rows[at + 1]?.focus()
    else if (event.key === 'ArrowUp') rows[at - 1]?.focus()
    else if (event.key === 'ArrowRight' && branch) turn(id, true)
    else if (event.key === 'ArrowLeft' && open.has(id)) turn(id, false)
    else if (event.key === 'ArrowLeft')
      row.parentElement!.parentElement!.closest('li')?.querySelector<HTMLElement>('.k-node')?.focus()
    else return
    event.preventDefault()
  }
  const branch = (list: readonly TreeNode[], level: number): TemplateResult =>
    html`<ul
      class="k-tree"
      role=${level ? 'group' : 'tree'}
      aria-label=${level ? nothing : label}
      @keydown=${level ? nothing : keys}
    >
      ${longList(
        list,
        'li',
        ({ id, label: text, extra, children }) => {
          const below = typeof children === 'function' ? children : () => children ?? []
          const parent = typeof children === 'function' || Boolean(children?.length)
          const opened = parent && open.has(id)
          return html`<li role="none">
            <div class="k-branch" style="padding-left:${level * 1.4}rem">
              <button
                type="button"
                class=${id === chosen ? 'k-node active' : 'k-node'}
                role="treeitem"
                data-id=${id}
                data-branch=${parent ? '1' : nothing}
                aria-expanded=${parent ? opened : nothing}
                aria-selected=${id === chosen}
                @click=${({ target }: Event) => {
                  // The twig only opens and folds.
                  if (parent && (own || (target as Element).closest('.k-twig'))) return turn(id)
                  if (parent && (!opened || !pick || (id === chosen && !steady))) turn(id)
                  pick?.(id)
                }}
              >
                <span class="k-twig" aria-hidden="true">${parent ? (opened ? '▾' : '▸') : ''}</span>${text}</button
              >${extra}
            </div>
            ${opened ? branch(below(), level + 1) : nothing}
          </li>`
        },
        ({ id }) => id,
      )}
    </ul>`
  return branch(nodes, 0)
}
