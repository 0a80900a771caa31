// Asked for before the libraries are evaluated, the sign-in page is there when they are ready. Should it fail to come,
// whoever shows it asks again.
import('./session/index.ts').catch(() => undefined)
