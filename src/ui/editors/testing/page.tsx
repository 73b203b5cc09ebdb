// A page that holds one editor, for its tests. The address says which, and with what text.

import '../../foundation/trustedTypes.ts'
import '../../foundation/theme.css'
import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { TooltipProvider } from '../../foundation/controls/Tooltip.tsx'
import { AppDataProvider, useAppData } from '../../foundation/state/useAppData.tsx'
import { SettingsProvider } from '../../foundation/state/useSettings.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { copyMarkdownToClipboard } from '../../markdown/copyMarkdown.ts'
import { PreviewCard } from '../../markdown/PreviewCard.tsx'
import { MarkdownDocEditor, type MarkdownDocMode } from '../MarkdownDocEditor.tsx'
import { MarkdownRichEditor } from '../MarkdownRichEditor.tsx'

const search = new URLSearchParams(location.hash.slice(1))
const text = search.get('text') ?? ''

function BlockText() {
  const { variables, loading } = useAppData()
  if (loading) return null
  return (
    <MarkdownRichEditor
      value={text}
      onChange={(storedText) => Object.assign(window, { storedText })}
      placeholder="Write the block's text..."
      autoFocus
      variableNames={variables.map(({ name }) => name)}
    />
  )
}

function Preview() {
  const { copied, showCopied } = useCopied()
  const copy = () => copyMarkdownToClipboard(text).then(showCopied)
  return <PreviewCard text={text} onCopy={copy} copied={copied} />
}

function DocumentText() {
  const [changed, setChanged] = useState(text)
  const [mode, setMode] = useState<MarkdownDocMode>('edit')
  return (
    <MarkdownDocEditor
      text={changed}
      onChangeText={setChanged}
      mode={mode}
      onModeChange={setMode}
      name="Notes"
    />
  )
}

const VIEWS = { block: BlockText, preview: Preview, document: DocumentText }
const View = VIEWS[(search.get('view') ?? 'block') as keyof typeof VIEWS]

createRoot(document.getElementById('root')!).render(
  <SettingsProvider>
    <AppDataProvider>
      <TooltipProvider>
        <main className="flex h-screen w-96 flex-col p-4">
          <View />
        </main>
      </TooltipProvider>
    </AppDataProvider>
  </SettingsProvider>,
)
