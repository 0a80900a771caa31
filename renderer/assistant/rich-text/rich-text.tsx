// biome-ignore-all lint/suspicious/noArrayIndexKey: a reply only ever grows at its end

import { createElement, Fragment, memo } from 'react'
import { endlessWordLook, Money } from '../../kit/index.ts'
import { type Block, blocks, cells } from './blocks.ts'
import { type Inline, inline } from './inline.ts'
import styles from './rich-text.module.css'

const draw = (nodes: readonly Inline[]) => nodes.map((node, place) => <Fragment key={place}>{drawNode(node)}</Fragment>)

const drawNode = (node: Inline) => {
  if (typeof node === 'string') return node
  if (node.kind === 'code') return <code>{node.text}</code>
  const content = draw(node.content)
  switch (node.kind) {
    case 'link':
      return (
        <a href={node.address} target="_blank" rel="noreferrer">
          {content}
        </a>
      )
    case 'emphasis':
      return <em>{content}</em>
    case 'strong':
      return <strong>{content}</strong>
    case 'strong emphasis':
      return (
        <strong>
          <em>{content}</em>
        </strong>
      )
    default:
      return <span>{content}</span>
  }
}

/** The figure, in the emphasis of a total or without. */
const FIGURE = /^(\*\*)?((?:[A-Z]{3} )?[-−+]?\d[\d,]*(?:\.\d+)?%?)\1$/

/**
 * The columns that hold nothing but figures. They stand at the right. While `streaming` the last cell may be half of one,
 * and its column doesn't move for it.
 */
const figureColumns = (rows: readonly string[][], streaming: boolean): ReadonlySet<number> => {
  const figures = new Set<number>()
  const words = new Set<number>()
  for (const row of rows) {
    for (const [column, cell] of row.entries()) {
      const isBegun = streaming && row === rows.at(-1) && column === row.length - 1
      if (FIGURE.test(cell)) figures.add(column)
      else if (cell !== '' && !isBegun) words.add(column)
    }
  }
  for (const column of words) figures.delete(column)
  return figures
}

const Figure = ({ cell }: { cell: string }) => {
  const [, emphasis, figure = ''] = FIGURE.exec(cell) ?? []
  return <Money className={emphasis && styles.total}>{figure}</Money>
}

const Table = ({ text, streaming }: { text: string; streaming: boolean }) => {
  const [head = [], ...body] = text.split('\n').map(cells)
  const figures = figureColumns(body, streaming)
  const look = (column: number) => (figures.has(column) ? styles.figure : undefined)
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys must be able to scroll it
    <div className={styles.scroll} tabIndex={0}>
      <table>
        <thead>
          <tr>
            {head.map((cell, column) => (
              <th key={column} className={look(column)}>
                {draw(inline(cell, streaming))}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {body.map((row, place) => (
            <tr key={place}>
              {row.map((cell, column) => (
                <td key={column} className={look(column)}>
                  {figures.has(column) && FIGURE.test(cell) ? <Figure cell={cell} /> : draw(inline(cell, streaming))}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}

/** Takes only texts, so that a block whose lines are as before is not read again. */
const BlockView = memo(({ kind, text, level, streaming }: BlockProps) => {
  const lines = () => text.split('\n').map(line => draw(inline(line, streaming)))
  const items = () => lines().map((item, place) => <li key={place}>{item}</li>)
  switch (kind) {
    case 'code':
      return (
        <pre>
          <code>{text}</code>
        </pre>
      )
    case 'rule':
      return <hr />
    case 'heading':
      // The first level names the page.
      return createElement(`h${Math.max(2, level ?? 2)}`, null, draw(inline(text, streaming)))
    case 'table':
      return <Table text={text} streaming={streaming} />
    case 'bullets':
      return <ul>{items()}</ul>
    case 'numbers':
      return <ol>{items()}</ol>
    default:
      return (
        <p>
          {lines().map((line, place) => (
            <Fragment key={place}>
              {place > 0 && <br />}
              {line}
            </Fragment>
          ))}
        </p>
      )
  }
})

interface BlockProps {
  kind: Block['kind']
  text: string
  level: number | undefined
  streaming: boolean
}

/** A reply of the assistant, which writes in a small part of Markdown. Nothing in it can load, run or style anything. */
export const RichText = memo(({ text, streaming = false }: { text: unknown; streaming?: boolean }) => {
  const written = String(text ?? '')
  return (
    <div dir="auto" className={styles.rich} style={endlessWordLook(written)} data-streaming={streaming || undefined}>
      {blocks(written, streaming).map((block, place) => (
        <BlockView
          key={place}
          kind={block.kind}
          text={block.text}
          level={block.kind === 'heading' ? block.level : undefined}
          streaming={streaming}
        />
      ))}
    </div>
  )
})
