interface VynCredential {
  access_token: string
  session_id: string
  device_id: string
}

/** With what every request to the Vyn POS service names its session. */
export const vynHeaders = ({ access_token, session_id, device_id }: VynCredential): Record<string, string> => ({
  Authorization: `Bearer ${access_token}`,
  'X-Mobile-Session-ID': session_id,
  'X-Device-ID': device_id,
  Accept: 'application/json',
})
