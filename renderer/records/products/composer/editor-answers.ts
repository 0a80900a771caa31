// What the product editor rests on: the options, and of a stored product its record and its form.

import { type UseQueryResult, useQuery } from '@tanstack/react-query'
import { failureKind, isRefusal, useKeptAnswer } from '../../../kit/index.ts'
import { productFormQuery, readAgain, recordDetailQuery, useReadSinceOpened } from '../../../record-frame/index.ts'
import { productOptionsQuery } from '../product-queries.ts'
import { mayCreateProducts, type ProductFormRecord } from '../product-record.ts'

/**
 * What was read since the editor opened. It stays while an account with other rights reads everything anew;
 * whether it also outlives a `failure`, the caller decides.
 */
const useAnswer = <Data>(query: UseQueryResult<Data>, outlives: (failure: Error) => boolean): Data | undefined => {
  const { since } = useReadSinceOpened(query)
  return useKeptAnswer(since ? query.data : undefined, query.error !== null && !outlives(query.error))
}

/** Such a failure says nothing of the product: whoever writes on it goes on. */
const tellsNothing = (failure: Error) => !isRefusal(failure) && failureKind(failure) !== 'gone'

export interface Failure {
  message: string
  retry: () => void
}

const failureOf = ({ error, isFetching, refetch }: UseQueryResult): Failure | null =>
  error && !isFetching ? { message: error.message, retry: () => void refetch() } : null

export const useEditorAnswers = (productId: string | undefined) => {
  const isNew = productId === undefined
  const id = productId ?? ''
  const readingOptions = useQuery({ ...productOptionsQuery, refetchOnMount: 'always' })
  const options = useAnswer(readingOptions, failure => !isRefusal(failure))
  const readingRecord = useQuery({
    ...recordDetailQuery({ domain: 'inventory', id }),
    enabled: !isNew,
    staleTime: 0,
    refetchOnMount: 'always',
  })
  const record = useAnswer(readingRecord, tellsNothing)
  const isSame = record?.id === id
  const readingForm = useQuery({
    ...productFormQuery(id),
    enabled: !isNew && options !== undefined && isSame,
    refetchOnMount: 'always',
  })
  const stored = useAnswer(readingForm, tellsNothing)

  /**
   * What may be written at this moment, and of a stored product what there is now, read past the cache one after the
   * other; fails when nothing may be written.
   */
  const readPermitted = async (): Promise<{ permitted: readonly string[]; now?: ProductFormRecord }> => {
    const nowOptions = await readAgain(readingOptions)
    if (!nowOptions) throw new Error('Product permissions could not be checked.')
    if (isNew) {
      if (!mayCreateProducts(nowOptions)) throw new Error('Create permission is no longer available.')
      return { permitted: nowOptions.createFields }
    }
    if ((await readAgain(readingRecord))?.id !== id) throw new Error('This product is no longer available.')
    const now = await readAgain(readingForm)
    if (now?.itemCode !== id || now.actions?.canEdit !== true) {
      throw new Error('Edit permission is no longer available.')
    }
    return { permitted: now.writableFields ?? [], now }
  }

  const waitsForRecord = !isNew && (!record || (isSame && !stored))
  const optionsFailure = failureOf(readingOptions)
  return {
    options,
    /** The product as it was last read; none when the server answers with another one. */
    stored: isSame ? stored : undefined,
    /** There is nothing to write on yet. */
    failure:
      (!options && optionsFailure) ||
      (!isNew && !record && failureOf(readingRecord)) ||
      (isSame && !stored && failureOf(readingForm)) ||
      null,
    loading: !options || waitsForRecord,
    /** The options are there, but couldn't be read anew. */
    optionsAreOld: options !== undefined && optionsFailure !== null,
    readOptions: () => readAgain(readingOptions),
    readPermitted,
  }
}
