// A box to tick, for the local service only: it proves no more than that somebody ticked it.
;(() => {
  const origin = new URL(document.currentScript.src).origin
  const VALID_MS = 280_000
  const widgets = new Map()
  let last = 0

  function render(container, options = {}) {
    const place = typeof container === "string" ? document.querySelector(container) : container
    const id = `captcha-${++last}`
    const dark = options.theme !== "light"
    const label = document.createElement("label")
    label.style.cssText = `display:flex;align-items:center;gap:10px;min-height:48px;padding:0 14px;box-sizing:border-box;
      width:100%;max-width:300px;border-radius:10px;font:15px/1.3 system-ui,sans-serif;cursor:pointer;
      ${dark ? "background:#17201b;color:#dce7e0;border:1px solid #2c3a32" : "background:#fff;color:#1b241f;border:1px solid #cfd8d2"}`
    const box = document.createElement("input")
    box.type = "checkbox"
    box.style.cssText = "width:20px;height:20px;margin:0;accent-color:#35c978"
    const text = document.createElement("span")
    text.textContent = "Я не робот"
    label.append(box, text)
    place.append(label)
    const widget = { label, timer: 0 }
    widgets.set(id, widget)

    const reset = () => {
      box.checked = false
    }
    box.addEventListener("change", async () => {
      // Once ticked it stays so until the token runs out.
      if (!box.checked) {
        box.checked = true
        return
      }
      try {
        const response = await fetch(`${origin}/api/captcha`, { method: "POST" })
        const { token } = await response.json()
        if (!widgets.has(id)) return
        widget.timer = setTimeout(() => {
          reset()
          options["expired-callback"]?.()
        }, VALID_MS)
        options.callback?.(token)
      } catch (error) {
        if (!widgets.has(id)) return
        reset()
        options["error-callback"]?.(error)
      }
    })
    return id
  }

  function remove(id) {
    const widget = widgets.get(id)
    clearTimeout(widget?.timer)
    widget?.label.remove()
    widgets.delete(id)
  }

  window.turnstile = { render, remove }
})()
