/*
 * Renders the options of a graph widget: 3D, motion and speed, then a switch for each kind of
 * thing it can show. The switches hand ConfigSwitch a reader and an updater, and changes go to
 * onConfigChange as functions of the latest config, so two quick ones don't overwrite one another.
 * Which lines appear depends on the config, the motion preference, the feature switches and the
 * prompts in the library.
 */
import { GRAPH_SPEED_MAX, GRAPH_SPEED_MIN, type GraphShow } from '../../../shared/home/widgets.ts'
import { Label } from '../../foundation/controls/Label.tsx'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import { prefersLessMotion } from '../../foundation/drawing/lessMotion.ts'
import { defaultGraph3d } from '../../foundation/drawing/webGl.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { markdownKindShown } from '../../library/entries/promptKinds.ts'
import type { WidgetProps } from '../widgetProps.ts'
import { ConfigSwitch } from './ConfigSwitch.tsx'
import { OptionGroup } from './OptionGroup.tsx'

/**
 * Both ends are included, hence the + 1: bounds of 1 and 3 would give a length of 3 and the speeds
 * 1, 2 and 3.
 */
const SPEEDS = Array.from(
  { length: GRAPH_SPEED_MAX - GRAPH_SPEED_MIN + 1 },
  (_, index) => GRAPH_SPEED_MIN + index,
)

/** In two columns, which are read one after the other. */
const SHOW_LABELS: Record<keyof GraphShow, string> = {
  blocks: 'Blocks',
  dynamicPrompts: 'Dynamic Prompts',
  staticPrompts: 'Static Prompts',
  markdown: 'Documents',
  chats: 'Chats',
  variables: 'Variables',
  tags: 'Tags',
  favorites: 'Favorites',
  ratings: 'Ratings',
  unconnected: 'Unconnected items',
}

/** How the graph is drawn, and what is in it. */
export function GraphOptions(props: WidgetProps) {
  const { widget, onConfigChange } = props
  // While graph3d is undefined, the default is worked out at render and not written to the config.
  // The 3D switch's isOn falls back the same way; if the two differed, the switch and the lines
  // below it would disagree.
  const { graph3d = defaultGraph3d(), graphAnimate, graphSpeed } = widget.config
  const isOffered = useOfferedKinds()
  // Object.keys follows the order of SHOW_LABELS, so that order is the order of the switches.
  const kinds = (Object.keys(SHOW_LABELS) as (keyof GraphShow)[]).filter(isOffered)
  // While this is false the lines for turning are gone, but graphAnimate and graphSpeed keep their
  // stored values.
  const canTurn = graph3d && !prefersLessMotion()
  const speedId = `${widget.id}-graph-speed`
  return (
    <>
      <div>
        <ConfigSwitch
          name="graph-3d"
          label="3D"
          isOn={({ graph3d = defaultGraph3d() }) => graph3d}
          turn={(config, graph3d) => ({ ...config, graph3d })}
          {...props}
        />
        {canTurn && (
          <ConfigSwitch
            name="graph-animate"
            label="Animate"
            note="Uses extra computer power while it turns. On a slower computer, or one without a graphics card, you may want to leave it off."
            isOn={({ graphAnimate }) => graphAnimate}
            turn={(config, graphAnimate) => ({ ...config, graphAnimate })}
            {...props}
          />
        )}
        {canTurn && graphAnimate && (
          <div className="mt-1 flex items-center justify-between">
            <Label htmlFor={speedId} className="text-ui font-normal">
              Speed
            </Label>
            <OptionSelect
              id={speedId}
              className="h-8 w-20"
              value={graphSpeed}
              options={SPEEDS.map((speed) => ({ value: speed, label: `${speed}x` }))}
              onChange={(speed) => onConfigChange((latest) => ({ ...latest, graphSpeed: speed }))}
            />
          </div>
        )}
      </div>
      <OptionGroup title="Show">
        <div className="columns-2 gap-x-4">
          {kinds.map((key) => (
            <ConfigSwitch
              key={key}
              name={`graph-show-${key}`}
              label={SHOW_LABELS[key]}
              isOn={({ graphShow }) => graphShow[key]}
              turn={(config, on) => ({ ...config, graphShow: { ...config.graphShow, [key]: on } })}
              {...props}
            />
          ))}
        </div>
      </OptionGroup>
    </>
  )
}

function useOfferedKinds() {
  const { prompts } = useAppData()
  const { chat, variables, tags, favoritesRatings, markdownEditor } =
    useSettings().settings.features
  const offered: Partial<Record<keyof GraphShow, boolean>> = {
    markdown: markdownKindShown(markdownEditor, prompts),
    chats: chat,
    variables,
    tags,
    favorites: favoritesRatings,
    ratings: favoritesRatings,
  }
  // Kinds without an entry, such as blocks, are undefined here and become true. It has to be ??
  // because || would also turn the false of a switched-off feature into true.
  return (key: keyof GraphShow) => offered[key] ?? true
}
