import { markdownFilename } from '../../shared/text/markdownFilename.ts'
import { downloadFile } from '../foundation/downloadFile.ts'

export function downloadMarkdown(text: string, name: string): void {
  const file = new Blob([text], { type: 'text/markdown;charset=utf-8' })
  downloadFile(markdownFilename(name), file)
}
