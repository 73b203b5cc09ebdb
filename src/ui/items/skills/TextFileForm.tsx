import { SourceText } from '../../editors/SourceText.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { newTextFile, withText } from './files.ts'
import { SkillFileForm, type SkillFileFormProps } from './SkillFileForm.tsx'
import { useFileText } from './useFileText.ts'

/** A text that is kept in the Skill. */
export function TextFileForm({ edited, skillId, ...form }: SkillFileFormProps) {
  const { text, lastText, setText, problem } = useFileText(edited, skillId)

  function content() {
    if (text !== null) {
      return <SourceText label="File text" text={text} onChange={setText} className="h-[45dvh]" />
    }
    return problem ? <FieldError>{problem}</FieldError> : <p>Opening the file…</p>
  }
  return (
    <SkillFileForm
      {...form}
      edited={edited}
      skillId={skillId}
      title={edited ? 'Edit file' : 'New file'}
      description="Choose the path of the file and write its text."
      newContent={text === lastText ? null : text}
      finishedFile={
        text === null || lastText === null
          ? null
          : (path) => (edited ? withText(edited, path, text, lastText) : newTextFile(path, text))
      }
      after={content()}
    />
  )
}
