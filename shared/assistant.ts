// Records of the assistant service. They keep the service's own field names.

export interface VynAiChatSummary {
  id: number
  title: string
  status: string
  progress: number
  created_at: string | null
  last_activity_at: string | null
  project_id: number | null
  archived_at: string | null
}
