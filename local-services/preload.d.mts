export interface Route {
  port: number
  names: string[]
  certificate: string
}

export const routeConnections: (services: Route) => () => void
