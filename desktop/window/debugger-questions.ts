import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'

type SendCommand = (method: string, params?: object) => Promise<JsonRecord>

/**
 * The value of an expression, in a world of the page that its own scripts can't see. The runtime's own way waits for the
 * last picture of a page; the debugger answers as soon as there is a document.
 */
export async function evaluateInWorld(
  send: SendCommand,
  worldName: string,
  expression: string,
): Promise<unknown> {
  const { frameTree } = await send('Page.getFrameTree')
  const { id: frameId } = recordOf(recordOf(frameTree).frame)
  const { executionContextId } = await send('Page.createIsolatedWorld', { frameId, worldName })
  const options = { expression, contextId: executionContextId, awaitPromise: true, returnByValue: true }
  const { result, exceptionDetails } = await send('Runtime.evaluate', options)
  if (isRecord(exceptionDetails)) {
    const { exception, text } = exceptionDetails
    const description = String(recordOf(exception).description ?? text)
    throw new Error(description.replace(/^(?:\w*Error: )|\n[\s\S]*$/g, ''))
  }
  return recordOf(result).value
}
