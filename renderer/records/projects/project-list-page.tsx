/*
 * Lists the projects that match the shared filters and a delayed search, with status, progress and
 * due date. The page only holds the search text; the numbered records go straight into a fixed
 * table, whose cells put words in place of missing values. Opening a row leads to the project's
 * own page.
 */
import { FolderKanban } from 'lucide-react'
import { useState } from 'react'
import type { RecordSummary } from '../../../shared/records.ts'
import { Badge, statusTone } from '../../kit/index.ts'
import {
  ListSearch,
  NameCell,
  RecordListFrame,
  type RecordTable,
  StackedCell,
  useNumberedRecords,
} from '../../record-frame/index.ts'
import { FilterBar, pathSegment, projectScopeParams, useAppStore, useDebouncedValue } from '../../shell/index.ts'
import { Progress, projectProgress } from './progress.tsx'
import styles from './project-list-page.module.css'

/**
 * An empty status counts as 'Active', for the colour here as for the badge's text, so the two
 * agree.
 */
const toneOf = ({ status }: RecordSummary) => statusTone(status || 'Active')

/**
 * Stands outside the component because no cell depends on the page's state, so it stays the same
 * object between renderings.
 */
const table: RecordTable<RecordSummary> = {
  columns: [
    {
      title: 'Project',
      width: 'minmax(260px, 2fr)',
      // The first that isn't empty wins: a project with subtitle 'ada' and company 'North Wind'
      // but no customer shows 'ada'.
      cell: one => (
        <NameCell mark={<FolderKanban style={{ color: `var(--tone-${toneOf(one)}-text)` }} />} title={one.title}>
          {one.id} · {one.metadata?.customer || one.subtitle || one.metadata?.company || 'project'}
        </NameCell>
      ),
    },
    {
      title: 'Status',
      width: 'minmax(110px, 0.6fr)',
      cell: one => <Badge tone={toneOf(one)}>{one.status || 'Active'}</Badge>,
    },
    {
      title: 'Progress',
      width: 'minmax(160px, 1fr)',
      // A missing percentage becomes 0 before it gets to the bar, so 'Unavailable' doesn't appear
      // in this list.
      cell: ({ metadata }) => <Progress label="Project progress" value={projectProgress(metadata?.percentComplete)} />,
    },
    {
      title: 'Due / priority',
      width: 'minmax(140px, 0.8fr)',
      cell: ({ date, metadata }) => (
        <StackedCell title={date || 'No due date'}>
          {metadata?.priority ? `${metadata.priority} priority` : 'No priority'}
        </StackedCell>
      ),
    },
    { title: '', width: '16px', cell: () => null },
  ],
  minWidth: 820,
  open: { path: ({ id }) => `/projects/${pathSegment(id)}`, label: ({ id }) => `View project ${id}` },
}

export const ProjectListPage = () => {
  const scope = useAppStore(state => state.filters)
  const [search, setSearch] = useState('')
  const settled = useDebouncedValue(search)
  // Uses the delayed text, while the empty message below looks at what stands in the field now.
  const projects = useNumberedRecords({ domain: 'projects', ...projectScopeParams(scope), search: settled })
  return (
    <div className={styles.page}>
      <FilterBar projectsOnly />
      <RecordListFrame
        title="Projects overview"
        count={`${projects.count} readable projects`}
        actions={<ListSearch label="Search projects" value={search} onChange={setSearch} />}
        table={table}
        records={projects}
        texts={{
          loading: 'Loading projects…',
          emptyIcon: FolderKanban,
          emptyTitle: 'No projects found',
          emptyText: search === '' ? 'Your readable projects will appear here.' : 'Try a different project search.',
        }}
      />
    </div>
  )
}
