/** Whether somebody typed the last group of a kit's code; input methods write "ＡＢ１２". */
export function kitCheckMatches(code: string, typed: string): boolean {
  const last = code.slice(code.lastIndexOf(' ') + 1)
  return last !== '' && last === typed.normalize('NFKC').replace(/\s/g, '').toUpperCase()
}
