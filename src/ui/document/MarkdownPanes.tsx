import { memo, useDeferredValue, useState } from 'react'
import type { MarkdownDocMode } from '../editors/MarkdownDocEditor.tsx'
import { useRestedText } from '../foundation/useRestedText.ts'
import { TextStats } from '../items/text/TextStats.tsx'
import { AssistedDocEditor } from './AssistedDocEditor.tsx'
import { FormPanes, type PanesProps } from './FormPanes.tsx'

/** A document. */
export function MarkdownPanes(props: PanesProps) {
  const { draft, change, item } = props
  const [mode, setMode] = useState<MarkdownDocMode>(item ? 'preview' : 'edit')
  const countedText = useDeferredValue(useRestedText(draft.text))
  return (
    <FormPanes
      {...props}
      main={
        <div className="flex h-full flex-col gap-3 scrolls-5 py-4">
          <AssistedDocEditor
            assist={{
              itemId: item?.id,
              name: draft.name,
              onAccept: (aiRun) => change({ aiRun }),
            }}
            text={draft.text}
            onChangeText={(text) => change({ text })}
            mode={mode}
            onModeChange={setMode}
            name={draft.name}
          />
        </div>
      }
      side={
        <>
          <h2 className="font-medium">Document</h2>
          <Stats text={countedText} />
        </>
      }
    />
  )
}

/** Typing doesn't wait for it. */
const Stats = memo(TextStats)
