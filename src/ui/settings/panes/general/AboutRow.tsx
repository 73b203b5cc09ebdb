import { apiClient } from '../../../foundation/api/apiClient.ts'
import { OutsideLink } from '../../../foundation/controls/OutsideLink.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { useAnswer } from '../../../foundation/useAnswer.ts'

export function AboutRow() {
  const { answer } = useAnswer(readAbout, [])
  return (
    <SettingRow id="about">
      {answer && (
        <div className="mt-1.5">
          <p>Version {answer.version}</p>
          <p>
            {answer.model ? (
              <>
                Local model: {answer.model.displayName} (<Licence {...answer.model} />
                ), run with{' '}
              </>
            ) : (
              'Local model runs on '
            )}
            {answer.runtime.name} (<Licence {...answer.runtime} />)
          </p>
        </div>
      )}
    </SettingRow>
  )
}

function Licence({ licence, licenceUrl }: { licence: string; licenceUrl: string }) {
  return <OutsideLink href={licenceUrl}>{licence}</OutsideLink>
}

/** The version shows also where nothing is known of the model. */
async function readAbout() {
  const [{ version, localModelRuntime: runtime }, ai] = await Promise.all([
    apiClient.health.get(),
    apiClient.ai.status().catch(() => null),
  ])
  return { version, runtime, model: ai?.local.modelCredit }
}
