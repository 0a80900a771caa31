// A click on `close` has the bridge close the app.
document.getElementById('close').addEventListener('click', () => window.orvanta.app.close())
