import { anything } from './answers.ts'
import { modified, name, paging } from './common.ts'
import { oneOf, record, wholeNumber } from './shapes.ts'

export const projectRequests = {
  // The task board refuses a page that is wrong anywhere, and says so in its own words.
  project_workspace: {
    asks: record({ project: name, page: paging.page, page_size: wholeNumber(50) }),
    gives: anything,
  },
  set_project_task_status: {
    asks: record({
      project: name,
      name,
      status: oneOf('Open', 'Working', 'Pending Review', 'Completed'),
      modified,
    }),
    gives: anything,
  },
}
