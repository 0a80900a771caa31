// Takes uploads and keeps nothing of them.
import { createServer } from 'node:http'

const item = { name: 'f1', fileName: 'large.dat', folder: 'Home' }
const server = createServer((request, response) => {
  request.resume().on('end', () => response.end(JSON.stringify({ message: { items: [item] } })))
})
server.listen(0, '127.0.0.1', () => process.send?.(server.address().port))
