/** Which panes of the chat screen are shown, and how wide they begin. */
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { parseJson } from '../../shared/json/parseJson.ts'

export type SidePane = 'list' | 'prompts'

export interface ChatPanes {
  open: Record<SidePane, boolean>
  /** The one that stays when there is room for one only. */
  lastOpened: SidePane
}

interface ChatPaneLayout {
  shown: Record<SidePane, boolean>
  /** In per cent of the width. */
  min: Record<SidePane | 'center', number>
  start: Record<SidePane, number>
}

const MIN_PX = { list: 180, center: 320, prompts: 280 }
const START_PX = { list: 220, prompts: 380 }
/** The panes beside the chat begin narrower where it would get less than this. */
const CENTER_START_PX = 480

export function readPanes(stored: string | null): ChatPanes {
  const value = parseJson(stored ?? '')
  const { open, lastOpened } = isPlainObject(value) ? value : {}
  const isOpen = (pane: SidePane) => !isPlainObject(open) || open[pane] !== false
  return {
    open: { list: isOpen('list'), prompts: isOpen('prompts') },
    lastOpened: lastOpened === 'list' ? 'list' : 'prompts',
  }
}

export function chatPaneLayout(width: number, { open, lastOpened }: ChatPanes): ChatPaneLayout {
  const room = Math.max(1, width)
  const need = ({ list, prompts }: ChatPanes['open']) =>
    MIN_PX.center + (list ? MIN_PX.list : 0) + (prompts ? MIN_PX.prompts : 0)
  const isTight = open.list && open.prompts && need(open) > width
  const shown = isTight ? { list: lastOpened === 'list', prompts: lastOpened === 'prompts' } : open
  const scale = Math.min(1, room / need(shown))
  const percent = (px: number) => Math.min(100, ((px * scale) / room) * 100)
  const min = {
    list: percent(MIN_PX.list),
    center: percent(MIN_PX.center),
    prompts: percent(MIN_PX.prompts),
  }
  // What is left over goes to the panes by how much more each wanted.
  const wanted = (pane: SidePane) =>
    shown[pane] ? Math.max(min[pane], (START_PX[pane] / room) * 100) : 0
  const least = (pane: SidePane) => (shown[pane] ? min[pane] : 0)
  const more = (pane: SidePane) => wanted(pane) - least(pane)
  const center = Math.max(min.center, (CENTER_START_PX / room) * 100)
  const free = Math.max(0, 100 - center - least('list') - least('prompts'))
  const asked = more('list') + more('prompts')
  const share = asked > 0 ? Math.min(1, free / asked) : 0
  const start = (pane: SidePane) => least(pane) + more(pane) * share
  return { shown, min, start: { list: start('list'), prompts: start('prompts') } }
}
