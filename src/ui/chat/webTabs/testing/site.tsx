/** A site like those that the web tabs are for: message boxes in which Enter sends. */

import { Editor, Node } from '@tiptap/core'
import { useState } from 'react'
import { createRoot } from 'react-dom/client'

const site = { sent: 0, controlled: '', editor: () => editor.getText({ blockSeparator: '\n' }) }
Object.assign(window, { site })

const send = () => {
  site.sent++
  return true
}

const editor = new Editor({
  element: document.getElementById('editor')!,
  extensions: [
    Node.create({ name: 'doc', topNode: true, content: 'block+' }),
    Node.create({ name: 'text', group: 'inline' }),
    Node.create({
      name: 'paragraph',
      group: 'block',
      content: 'inline*',
      parseHTML: () => [{ tag: 'p' }],
      renderHTML: () => ['p', 0],
      addKeyboardShortcuts: () => ({ Enter: send }),
    }),
  ],
})

/** Its text is what the framework says, whatever the browser has put into it. */
function MessageBox() {
  const [text, setText] = useState('')
  site.controlled = text
  return (
    <textarea
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={(event) => event.key === 'Enter' && send()}
    />
  )
}
createRoot(document.getElementById('root')!).render(<MessageBox />)
