import type { Editor } from '@tiptap/core'
import { redo, redoDepth, undo, undoDepth } from '@tiptap/pm/history'
import { useEditorState } from '@tiptap/react'
import { Bold, Italic, List, ListOrdered, Redo2, Undo2 } from 'lucide-react'
import { memo } from 'react'
import { Toolbar, ToolbarButton, ToolbarSeparator } from '../foundation/controls/Toolbar.tsx'
import { separateLines } from './lineKeys.ts'

/** Drawn anew only when one of its buttons changes, not with every key. */
export const TextToolbar = memo(({ editor }: { editor: Editor }) => {
  const { canUndo, canRedo, ...is } = useEditorState({
    editor,
    selector: ({ editor }) => ({
      canUndo: undoDepth(editor.state) > 0,
      canRedo: redoDepth(editor.state) > 0,
      bold: editor.isActive('bold'),
      italic: editor.isActive('italic'),
      bulletList: editor.isActive('bulletList'),
      orderedList: editor.isActive('orderedList'),
    }),
  })

  function step(run: typeof undo) {
    editor.commands.focus()
    run(editor.state, editor.view.dispatch)
  }
  const toggleMark = (name: string) => () => editor.chain().focus().toggleMark(name).run()
  const toggleList = (name: string) => () => {
    const chain = editor.chain().focus()
    if (!editor.isActive(name)) chain.command(({ tr }) => separateLines(tr))
    chain.toggleList(name, 'listItem').run()
  }

  return (
    <Toolbar aria-label="Formatting" className="min-w-0 flex-1">
      <ToolbarButton label="Bold" pressed={is.bold} onClick={toggleMark('bold')}>
        <Bold />
      </ToolbarButton>
      <ToolbarButton label="Italic" pressed={is.italic} onClick={toggleMark('italic')}>
        <Italic />
      </ToolbarButton>
      <ToolbarButton label="Bullet list" pressed={is.bulletList} onClick={toggleList('bulletList')}>
        <List />
      </ToolbarButton>
      <ToolbarButton
        label="Numbered list"
        pressed={is.orderedList}
        onClick={toggleList('orderedList')}
      >
        <ListOrdered />
      </ToolbarButton>
      {/* Drawn first, but Tab comes to Bold: a space that was meant for the text undoes nothing. */}
      <ToolbarButton
        label="Undo"
        className="order-first"
        disabled={!canUndo}
        onClick={() => step(undo)}
      >
        <Undo2 />
      </ToolbarButton>
      <ToolbarButton
        label="Redo"
        className="order-first"
        disabled={!canRedo}
        onClick={() => step(redo)}
      >
        <Redo2 />
      </ToolbarButton>
      <ToolbarSeparator className="order-first" />
    </Toolbar>
  )
})
