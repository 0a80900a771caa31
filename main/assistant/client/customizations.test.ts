import { describe, expect, it } from 'vitest'
import { scriptedChecksum, scriptedCustomization, scriptedId } from '../../../shared/assistant/scripted-automations.ts'
import { posSession } from '../../identity/scripted-sessions.ts'
import { scriptedService, success } from '../scripted-service.ts'

const customization = scriptedCustomization()
const decision = {
  customizationId: customization.id,
  revisionChecksum: scriptedChecksum,
  idempotencyKey: 'decision-00000001',
}

it.each([
  [0, 1],
  [500, 100],
  [2.5, 50],
])('a list of %j asks for %j', async (limit, asked) => {
  const { vynAi, sent } = scriptedService(success({ customizations: Array(asked + 1).fill(customization) }))
  await expect(vynAi.customizations(posSession, limit)).rejects.toMatchObject({
    message: 'Vyn returned an invalid customization list.',
    retrySameToken: true,
  })
  expect(sent[0]?.url).toMatch(new RegExp(`/customizations\\?limit=${asked}$`))
})

it('reads one by its id, however that is written, and only where it belongs', async () => {
  const id = scriptedId(1).replace('8000', 'A000')
  const found = { customization: { ...customization, id: id.toLowerCase() } }
  const { vynAi } = scriptedService(success(found), success(customization))
  expect(await vynAi.customization(posSession, id)).toEqual(found)
  await expect(vynAi.customization(posSession, id)).rejects.toThrow('Vyn returned an invalid customization preview.')
  await expect(vynAi.customization(posSession, '1')).rejects.toThrow('That customization is not available.')
})

describe('a decision', () => {
  it('names what was reviewed, under the key of its screen', async () => {
    const { vynAi, sent } = scriptedService(success({ customization }))
    await vynAi.approveCustomization(posSession, { ...decision, reason: 'Good' })
    await vynAi.reissueCustomizationApproval(posSession, { ...decision, reason: 'Good' })
    await vynAi.deployCustomization(posSession, { ...decision, approvalId: scriptedId(3), confirmation: 'DEPLOY' })
    const revision_checksum = scriptedChecksum
    expect(sent.map(({ url, body }) => [url.replace(/.*\/customizations/, ''), body])).toEqual([
      [`/${customization.id}/approve`, { revision_checksum, reason: 'Good' }],
      [`/${customization.id}/approval/reissue`, { revision_checksum }],
      [`/${customization.id}/deploy`, { approval_id: scriptedId(3), revision_checksum, confirmation: 'DEPLOY' }],
    ])
    for (const { headers } of sent) expect(headers).toMatchObject({ 'Idempotency-Key': decision.idempotencyKey })
  })

  it('holds only for the revision that was reviewed; a rollback names none', async () => {
    const other = { ...customization, revision: null }
    const { vynAi, sent } = scriptedService(success({ customization: other }))
    await expect(vynAi.rejectCustomization(posSession, decision)).rejects.toMatchObject({
      message: 'Vyn returned a different customization revision.',
      retrySameToken: true,
    })
    const { revisionChecksum, ...target } = decision
    const rollback = { ...target, deploymentId: scriptedId(4), automationVersion: 2, confirmation: 'ROLLBACK' as const }
    expect(
      await vynAi.rollbackCustomization(posSession, { ...rollback, definitionChecksum: revisionChecksum }),
    ).toEqual({ customization: other })
    const unsound = { ...rollback, definitionChecksum: revisionChecksum.toUpperCase() }
    await expect(vynAi.rollbackCustomization(posSession, unsound)).rejects.toThrow(
      'The reviewed customization target is invalid.',
    )
    expect(sent).toHaveLength(2)
  })
})
