// Asks again for what the start needs, and tells what happened when the client draws nothing. It has to run where the
// client can't, so it stands in the page as it stands here, in the oldest syntax there is.
;(function () {
  var errs = []

  function note(line) {
    if (errs.length < 10) errs.push(String(line).slice(0, 300))
  }

  // One lost request costs neither the start nor its looks. The built page marks what it needs; what the client loads
  // later it looks after itself.
  //
  // Safari takes a preload that got lost for the script itself, until another kind of request has brought it. Firefox asks
  // for a script only once in a page: there the copy fails at once, and nothing is lost with a page that shows nothing.
  function askAgain(element) {
    var isScript = element.tagName === "SCRIPT"
    var files = [element.src || element.href]
    var preloads = document.querySelectorAll("link[rel=modulepreload]")
    for (var i = 0; isScript && i < preloads.length; i++) files.push(preloads[i].href)
    Promise.all(
      files.map(function (file) {
        return fetch(file).then(function (answer) { return answer.blob() })
      })
    ).then(
      function () {
        if (element.getAttribute("data-start") !== "again") replace(element)
        else if (performance.getEntriesByType("navigation")[0].type !== "reload") location.reload()
      },
      function () { setTimeout(askAgain, 1000, element) }
    )
  }

  function replace(element) {
    var copy = document.createElement(element.tagName)
    for (var i = 0; i < element.attributes.length; i++) {
      copy.setAttribute(element.attributes[i].name, element.attributes[i].value)
    }
    copy.setAttribute("data-start", "again")
    element.parentNode.replaceChild(copy, element)
  }

  // While they go down: a script that fails to load tells only its own element.
  window.addEventListener(
    "error",
    function (event) {
      var from = event.target
      if (from && from.tagName) {
        if (from.hasAttribute("data-start")) askAgain(from)
        return note("load failed: " + (from.src || from.href))
      }
      var file = (event.filename || "").split("/").pop()
      note((event.message || "error") + " @" + file + ":" + (event.lineno || "") + ":" + (event.colno || ""))
    },
    true
  )
  window.addEventListener("unhandledrejection", function (event) {
    var reason = event.reason
    note("promise: " + ((reason && (reason.stack || reason.message)) || reason))
  })

  function attempt(step) {
    try {
      return step()
    } catch (_) {}
  }

  function isBlank() {
    var root = document.getElementById("root")
    if (!root || !root.children.length) return true
    if ((root.innerText || "").replace(/\s/g, "")) return false
    // Something busy is the outline of a screen that is still on its way.
    return !root.querySelector("img, video, canvas, svg, [aria-busy=true]")
  }

  function report(kind) {
    attempt(function () {
      var body = JSON.stringify({
        kind: kind,
        errs: errs,
        ua: navigator.userAgent,
        url: location.href,
        sw: Boolean(navigator.serviceWorker && navigator.serviceWorker.controller),
        standalone: navigator.standalone === true,
        base: attempt(function () { return localStorage.getItem("vm_api_base") }) || null,
      })
      if (navigator.sendBeacon) {
        return navigator.sendBeacon("/api/diag/client", new Blob([body], { type: "application/json" }))
      }
      var request = new XMLHttpRequest()
      request.open("POST", "/api/diag/client")
      request.setRequestHeader("Content-Type", "application/json")
      request.send(body)
    })
  }

  function cleanReload() {
    var running = 1
    function reload() {
      running = 0
      location.replace(location.pathname + "?r=" + Date.now())
    }
    function settled() {
      if (--running === 0) reload()
    }
    function wait(promise) {
      running++
      promise.then(settled, settled)
    }
    attempt(function () {
      wait(
        navigator.serviceWorker.getRegistrations().then(function (all) {
          return Promise.all(all.map(function (worker) { return worker.unregister() }))
        })
      )
    })
    attempt(function () {
      wait(
        caches.keys().then(function (names) {
          return Promise.all(names.map(function (name) { return caches.delete(name) }))
        })
      )
    })
    attempt(function () {
      localStorage.removeItem("vm_api_base")
      localStorage.removeItem("vm_chats_cache")
    })
    // A broken store may never answer, and this button is all there is.
    setTimeout(reload, 5000)
    settled()
  }

  function add(parent, tag, style, text) {
    var element = document.createElement(tag)
    element.style.cssText = style
    if (text) element.textContent = text
    parent.appendChild(element)
    return element
  }

  function show() {
    if (document.getElementById("boot-guard")) return
    var cover = "position:fixed;top:0;right:0;bottom:0;left:0;z-index:2147483647;overflow:auto;display:flex;"
    var font = "padding:24px;background:#070a08;color:#a6b4ab;font:16px/1.5 system-ui,-apple-system,sans-serif;"
    var box = add(document.body, "div", cover + font)
    box.id = "boot-guard"
    var column = add(box, "div", "margin:auto;max-width:340px;text-align:center")
    add(column, "h1", "margin:0 0 12px;color:#eef4ef;font-size:21px;line-height:1.3", "Приложение не запустилось")
    // On such a line no report arrives either.
    var isLate = document.readyState !== "complete" || /^load failed/.test(errs[0])
    add(
      column,
      "p",
      "margin:0 0 24px",
      isLate
        ? "Сеть не отвечает. Когда связь вернётся, приложение откроется само."
        : "Нажмите кнопку ниже — загрузим свежую версию. Отчёт об ошибке уже отправлен разработчику."
    )
    var look = "padding:14px 22px;border:0;border-radius:14px;background:#52d68b;color:#062012;font:inherit;font-weight:600;"
    var button = add(column, "button", look + "cursor:pointer", "Очистить и перезагрузить")
    button.onclick = cleanReload
    var system = /OS [\d_]+/.exec(navigator.userAgent)
    var why = (errs[0] || "пустой экран") + " · " + (system ? system[0] : "")
    add(column, "p", "margin:24px 0 0;color:#6d7c73;font-size:12px;overflow-wrap:anywhere;word-break:break-word", why)
    // What was only late would start below it, unseen.
    var watch = setInterval(function () {
      if (isBlank()) return
      clearInterval(watch)
      document.body.removeChild(box)
    }, 500)
  }

  function lastLook() {
    if (!isBlank()) return errs.length && report("errors")
    report("black-screen")
    var splash = document.getElementById("boot-splash")
    if (splash) splash.parentNode.removeChild(splash)
    show()
  }

  var started = false
  function start() {
    if (started) return
    started = true
    setTimeout(function () {
      if (isBlank()) setTimeout(lastLook, errs.length ? 6000 : 20000)
    }, 4000)
  }
  window.addEventListener("load", start)
  // A resource that hangs keeps that event from coming.
  setTimeout(start, 12000)

  setTimeout(function () {
    var text = document.querySelector("#boot-splash span")
    if (text) text.textContent = "Медленная связь — ещё немного…"
  }, 8000)
})()
