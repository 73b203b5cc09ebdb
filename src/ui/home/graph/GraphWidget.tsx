/*
 * Shows the library as a graph in a home widget: in space if the config and WebGL allow it, flat
 * otherwise. The configured kinds, less those of features switched off, go to the library hook;
 * its result becomes the whole graph, which a pick narrows to one node's surroundings. Focus and
 * both views work on that narrowed graph.
 */
import { lazy, Suspense, useMemo, useState } from 'react'
import type { GraphShow } from '../../../shared/home/widgets.ts'
import { prefersLessMotion } from '../../foundation/drawing/lessMotion.ts'
import { defaultGraph3d, hasWebGL } from '../../foundation/drawing/webGl.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { ArtifactSearch } from '../charts/ArtifactSearch.tsx'
import { FocusChip } from '../charts/FocusChip.tsx'
import { EmptyWidget } from '../EmptyWidget.tsx'
import { WidgetHeaderSlot } from '../WidgetHeaderSlot.tsx'
import type { WidgetProps } from '../widgetProps.ts'
import { Graph2DView } from './flat/Graph2DView.tsx'
import { computeGraphData } from './graphData.ts'
import { filterGraphToNeighbors, type GraphData, KIND_LABEL } from './graphNodes.ts'
import { useGraphFocus } from './useGraphFocus.ts'
import { useGraphLibrary } from './useGraphLibrary.ts'
import { useOpenNode } from './useOpenNode.ts'

// The largest piece of the interface.
const Graph3DView = lazy(async () => {
  // React's lazy needs a default export, so the named one is wrapped. The import runs when the
  // view is first rendered, not with the widget.
  const { Graph3DView } = await import('./space/Graph3DView.tsx')
  return { default: Graph3DView }
})

const searchItems = cachedPer(({ nodes }: GraphData) =>
  nodes.map(({ key, name, skill, kind, libraryId }) => ({
    key,
    name,
    skill,
    typeLabel: KIND_LABEL[kind],
    libraryId,
  })),
)
const EMPTY: GraphData = { nodes: [], links: [] }

/** The library as a network of what uses and carries what. */
export function GraphWidget({ widget }: WidgetProps) {
  // The default for graph3d applies only where the config leaves it undefined; a saved false stays
  // false.
  const { graphShow, graph3d = defaultGraph3d(), graphAnimate, graphSpeed } = widget.config
  const library = useGraphLibrary(useOfferedKinds(graphShow))
  const [pickedKey, setPickedKey] = useState<string | null>(null)
  // React calls hasWebGL once, for the first render. After onUnavailable sets this to false, the
  // widget stays flat until it is mounted anew.
  const [canDrawSpace, setCanDrawSpace] = useState(hasWebGL)

  const whole = useMemo(() => {
    if (!library) return EMPTY
    const blocks = [...library.blocks, ...library.embeddedBlocks]
    return computeGraphData({ ...library, blocks })
  }, [library])
  // It may have gone since; then the graph is whole, until it comes back.
  const picked = searchItems(whole).find(({ key }) => key === pickedKey) ?? null
  // The memo holds because searchItems is cached: the same graph gives the same picked object.
  // Items made afresh would mean new data at each render.
  const data = useMemo(
    () => (picked ? filterGraphToNeighbors(whole, picked.key) : whole),
    [whole, picked],
  )
  const { clickFocus, clearFocus, ...focus } = useGraphFocus(
    data,
    picked?.key ?? null,
    useOpenNode(),
  )

  // Must stay below the last hook, as React needs the same hooks in each render. Until the library
  // is there nothing is rendered, so the message appears only for one that is really empty.
  if (whole.nodes.length === 0) {
    return (
      library && (
        <EmptyWidget>Nothing to show yet — create a block or prompt to see it here.</EmptyWidget>
      )
    )
  }
  // The focused node may not be among the neighbours of the new pick, so the focus is cleared with
  // it.
  function pick(key: string | null) {
    clearFocus()
    setPickedKey(key)
  }
  const view = {
    data,
    ...focus,
    fitKey: picked?.key ?? '',
    toolbarEnd: clickFocus && <FocusChip name={clickFocus.name} onClear={clearFocus} />,
  }
  // Speed is null both when the config turns animation off and when less motion is preferred.
  return (
    <>
      <WidgetHeaderSlot>
        <ArtifactSearch items={() => searchItems(whole)} picked={picked} onPick={pick} />
      </WidgetHeaderSlot>
      {graph3d && canDrawSpace ? (
        <Suspense>
          <Graph3DView
            {...view}
            speed={graphAnimate && !prefersLessMotion() ? graphSpeed : null}
            onUnavailable={() => setCanDrawSpace(false)}
          />
        </Suspense>
      ) : (
        <Graph2DView {...view} />
      )}
    </>
  )
}

/** Without the kinds whose feature is switched off. */
function useOfferedKinds(graphShow: GraphShow): GraphShow {
  // A kind is offered only if config and feature both allow it: tags chosen but switched off gives
  // false. The saved config isn't touched, so the choice returns with the feature. Strings compare
  // by content, so equal kinds yield the same parsed object.
  const { chat, variables, tags, favoritesRatings } = useSettings().settings.features
  const offered = JSON.stringify({
    ...graphShow,
    chats: graphShow.chats && chat,
    variables: graphShow.variables && variables,
    tags: graphShow.tags && tags,
    favorites: graphShow.favorites && favoritesRatings,
    ratings: graphShow.ratings && favoritesRatings,
  })
  // Each save brings the settings as new objects, mostly with the same kinds.
  return useMemo(() => JSON.parse(offered) as GraphShow, [offered])
}
